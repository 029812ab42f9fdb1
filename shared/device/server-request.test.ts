import { mkdtempSync, rmSync } from "node:fs";
import { createServer, type IncomingHttpHeaders, type IncomingMessage } from "node:http";
import { createServer as createSecureServer } from "node:https";
import { type AddressInfo, connect, type Server } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { makeCertificate } from "#platform/browser-engine/testing.ts";
import { fetchWeb } from "./fetch-web.ts";
import { askServer } from "./server-request.ts";

const folder = mkdtempSync(join(tmpdir(), "proxy-"));
const site = createSecureServer(makeCertificate(folder), ({ url }, response) =>
  response.end(`Own ${url}`),
);
const here = createServer(async (request, response) => {
  response.end(`Here ${await text(request)}`.trim());
});
const asked: string[] = [];
const heard: IncomingHttpHeaders[] = [];
const note = ({ method, url, headers }: IncomingMessage) => {
  asked.push([method, url, headers.host, headers["proxy-authorization"]].join(" "));
  heard.push(headers);
};
const proxy = createServer((request, response) => {
  note(request);
  const path = new URL(`${request.url}`).pathname;
  if (path === "/silent") return;
  if (path === "/endless") return void response.write("Begun");
  if (path === "/lead") response.writeHead(302, { Location: "http://other.test/" });
  response.end("By proxy");
});
proxy.on("connect", (request, socket) => {
  note(request);
  if (request.url !== "site.test:443") return void socket.end("HTTP/1.1 403 Forbidden\r\n\r\n");
  socket.write("HTTP/1.1 200 OK\r\n\r\n");
  socket.pipe(connect(portOf(site), "127.0.0.1")).pipe(socket);
});
const servers = [site, here, proxy];
const portOf = (server: Server) => (server.address() as AddressInfo).port;

beforeAll(() =>
  Promise.all(
    servers.map((server) => new Promise<void>((done) => server.listen(0, "127.0.0.1", done))),
  ),
);

afterEach(() => {
  vi.unstubAllEnvs();
  asked.length = 0;
  heard.length = 0;
});

afterAll(() => {
  for (const server of servers) server.close();
  rmSync(folder, { recursive: true });
});

const ask = async (url: string) => text(await askServer(url, "GET", {}, Buffer.of()));

test("a server gets what is sent to it, by whatever method", async () => {
  const url = `http://127.0.0.1:${portOf(here)}/`;
  const answers = ["POST", "DELETE"].map((method) => askServer(url, method, {}, Buffer.from("a")));
  expect(await Promise.all(answers.map(async (answer) => text(await answer)))).toEqual([
    "Here a",
    "Here a",
  ]);
});

test("what an extension asks goes through the proxy of the environment, but for what it exempts", async () => {
  vi.stubEnv("NODE_TLS_REJECT_UNAUTHORIZED", "0");
  vi.stubEnv("https_proxy", `http://me:p%40ss@127.0.0.1:${portOf(proxy)}`);
  vi.stubEnv("HTTP_PROXY", `127.0.0.1:${portOf(proxy)}`);
  vi.stubEnv("no_proxy", "other.test, .near.invalid,far.test:81");
  const login = `Basic ${Buffer.from("me:p@ss").toString("base64")}`;
  expect(await ask("https://site.test/a?b")).toBe("Own /a?b");
  expect(await ask("http://far.test/a?b")).toBe("By proxy");
  await expect(ask("https://shut.test:444/")).rejects.toThrow("The proxy answers 403");
  expect(asked).toEqual([
    `CONNECT site.test:443 site.test:443 ${login}`,
    "GET http://far.test/a?b far.test ",
    `CONNECT shut.test:444 shut.test:444 ${login}`,
  ]);

  asked.length = 0;
  expect(await ask(`http://one.localhost:${portOf(here)}/`)).toBe("Here");
  await expect(ask("http://near.invalid/")).rejects.toThrow("ENOTFOUND");
  await expect(ask("http://a.near.invalid/")).rejects.toThrow("ENOTFOUND");
  expect(asked).toEqual([]);
});

test("a proxy leads on to another site, which doesn't learn who asks, and is left once the signal says so", async () => {
  vi.stubEnv("http_proxy", `http://127.0.0.1:${portOf(proxy)}`);
  const headers = { Authorization: "Bearer t", range: "bytes=5-" };
  const line = new AbortController();
  const get = (path: string) =>
    fetchWeb(new URL(`http://far.test/${path}`), { headers, signal: line.signal });
  expect(await (await get("lead")).text()).toBe("By proxy");
  expect(asked).toEqual([
    "GET http://far.test/lead far.test ",
    "GET http://other.test/ other.test ",
  ]);
  const told = { range: "bytes=5-", "user-agent": "node" };
  expect(heard).toMatchObject([{ ...told, authorization: "Bearer t" }, told]);
  expect(heard[1]).not.toHaveProperty("authorization");

  const [endless, silent] = [(await get("endless")).text(), get("silent")];
  await vi.waitFor(() => expect(asked).toHaveLength(4));
  line.abort(new Error("Too late"));
  await expect(endless).rejects.toThrow("Too late");
  await expect(silent).rejects.toThrow("Too late");
});
