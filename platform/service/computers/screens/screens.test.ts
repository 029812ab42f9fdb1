import { once } from "node:events";
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import WebSocket from "ws";
import type {
  LiveSessionInput,
  LiveSessionNews,
  LiveSessionRequest,
} from "#shared/types/live-session.ts";
import type { TestService } from "../../contract.ts";
import { signIn, type TestUser } from "../../sync/testing.ts";
import { ask } from "../../test-requests.ts";
import { startTestService } from "../../testing.ts";

const patiently = { timeout: 20_000 };

let service: TestService;
let anna: TestUser;
let sessions: string;

beforeEach(async () => {
  service = await startTestService({ timers: "manual" });
  onTestFinished(service.close);
  anna = await signIn(service.url, "anna");
  const computers = `/spaces/${anna.spaceId}/computers`;
  const made = await askAs(anna, `POST ${computers}/create`, { type: "vorn-sandbox" });
  service.clock.advance(2000);
  sessions = `${computers}/${made.body.computerId}/live-sessions`;
});

afterEach(() => void vi.unstubAllEnvs());

function askAs({ token }: TestUser, route: string, body: object | null = null) {
  return ask(service.url, route, body, token);
}

/** Answers the address of its stream. */
async function openSession(): Promise<{ id: string; url: string }> {
  const { status, body } = await askAs(anna, `POST ${sessions}`, {});
  expect([status, body.url]).toEqual([200, undefined]);
  const early = await askAs(anna, `GET ${sessions}/${body.sessionId}`);
  expect(early).toMatchObject({
    status: 409,
    body: { message: "Live session is not ready to open yet" },
  });
  service.clock.advance(1000);
  const { url } = (await askAs(anna, `GET ${sessions}/${body.sessionId}`)).body;
  expect(service.select("SELECT id, url FROM live_sessions")).toContainEqual({
    id: body.sessionId,
    url,
  });
  return { id: body.sessionId, url };
}

async function watch(url: string) {
  const socket = new WebSocket(url);
  const news: LiveSessionNews[] = [];
  socket.on("message", (data) => news.push(JSON.parse(String(data))));
  const closed = once(socket, "close");
  await once(socket, "open");
  const send = (message: LiveSessionRequest) => socket.send(JSON.stringify(message));
  return {
    news,
    closed,
    send,
    frames: () => news.filter((message) => message.type === "frame"),
    act: (input: LiveSessionInput) => send({ type: "input", input }),
  };
}

/** In which the clock on the screen goes on. */
const pause = () => new Promise((resolve) => setTimeout(resolve, 300));

test("a screen sends what a viewer can show, and does what its user does", async () => {
  const { id, url } = await openSession();
  const viewer = await watch(url);
  const { act, frames, news, send } = viewer;
  const onceMore = await watch(url);
  send({ type: "visibility", visible: true });
  // The clock on it moves, but nothing more comes before an answer.
  await expect.poll(() => frames().length, patiently).toBe(2);
  expect(frames()[0]).toMatchObject({ width: 1280, height: 800 });
  await pause();
  expect([frames().length, onceMore.news.length]).toEqual([2, 0]);
  send({ type: "ack", frameId: frames()[1]?.frameId ?? 0, receivedAt: 0 });
  await expect.poll(() => frames().length, patiently).toBe(4);

  const press = (x: number, y: number) => {
    for (const action of ["down", "up"] as const) {
      act({ kind: "mouse", action, x, y, button: "left" });
    }
  };
  press(640, 400);
  for (const key of ["H", "i", "x", "backspace"]) act({ kind: "key", keys: [key] });
  act({ kind: "clipboard", text: " Zoë" });
  await expect
    .poll(() => {
      act({ kind: "key", keys: ["control", "a"] });
      act({ kind: "key", keys: ["meta", "c"] });
      return news.findLast((message) => message.type === "clipboard")?.text;
    }, patiently)
    .toBe("Hi Zoë");
  send({ type: "visibility", visible: false });
  await pause();
  const seen = frames().length;
  for (const { frameId } of frames()) send({ type: "ack", frameId, receivedAt: 0 });
  await pause();
  expect(frames().length).toBe(seen);

  await askAs(anna, `DELETE ${sessions}/${id}`);
  await viewer.closed;
  expect(news.at(-1)).toEqual({ type: "error", message: "This live session has ended." });
  expect(service.select("SELECT id FROM live_sessions")).toEqual([]);
}, 40_000);

/** Writes down how it was started, and sends back what the viewer says. */
const fakeServer = `
  const { createServer } = require("node:net");
  const { readFileSync, statSync, writeFileSync, writeSync } = require("node:fs");
  const args = process.argv.slice(2);
  const valueOf = (name) => args[args.indexOf(name) + 1];
  const cookies = valueOf("-auth");
  writeFileSync(process.env.FAKE_REPORT, JSON.stringify({
    args: args.join(" "),
    cookieLength: readFileSync(cookies).length,
    mode: statSync(cookies).mode & 0o777,
  }));
  createServer((viewer) => viewer.pipe(viewer)).listen(valueOf("-rfbunixpath"), () => {
    writeSync(3, "7\\n");
  });
`;

/** Answers the one question that a start asks, and stays until its pipe closes. */
const fakeBrowser = `
  const { createReadStream, writeSync } = require("node:fs");
  if (process.env.DISPLAY !== ":7" || !process.env.XAUTHORITY) process.exit(1);
  createReadStream(null, { fd: 3 }).once("data", () => writeSync(4, '{"id":1,"result":{}}\\0'))
    .once("end", () => process.exit());
`;

test("where there is an X server for remote screens, the stream is its own, and open to nobody else", async () => {
  const folder = mkdtempSync(join(tmpdir(), "programs-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  for (const [name, script] of Object.entries({ Xvnc: fakeServer, browser: fakeBrowser })) {
    writeFileSync(join(folder, name), `#!${process.execPath}\n${script}`);
    chmodSync(join(folder, name), 0o755);
  }
  const report = join(folder, "report");
  vi.stubEnv("FAKE_REPORT", report);
  vi.stubEnv("CHROMIUM_PATH", join(folder, "browser"));
  vi.stubEnv("PATH", `${folder}${delimiter}${process.env.PATH}`);

  const { id, url } = await openSession();
  const { args, cookieLength, mode } = JSON.parse(readFileSync(report, "utf8"));
  expect(args).toMatch(
    /^-displayfd 3 .*-auth \S+ -rfbunixpath \S+ -rfbport -1 -SecurityTypes None -nolisten tcp$/,
  );
  expect([cookieLength, mode]).toEqual([44, 0o600]);
  expect((await askAs(anna, `GET ${sessions}/${id}`)).body).toMatchObject({
    protocol: "vnc",
    display: ":7",
  });

  const socket = new WebSocket(url);
  await once(socket, "open");
  const echo = once(socket, "message");
  socket.send(Buffer.from([1, 0, 255]));
  expect((await echo)[0]).toEqual(Buffer.from([1, 0, 255]));

  // Who leaves the space knows the address.
  const bob = { email: "bob@test.example", spaceId: anna.spaceId };
  for (const verb of ["POST", "DELETE"]) await ask(service.url, `${verb} /dev/spaces`, bob);
  await once(socket, "close");
  await (await watch(url)).closed;
  const next = (await askAs(anna, `GET ${sessions}/${id}`)).body.url;
  expect(next).not.toBe(url);
  const viewer = await watch(next);
  await askAs(anna, `DELETE ${sessions}/${id}`);
  await viewer.closed;
}, 40_000);

test("only members open a screen, and without a browser it says what to install", async () => {
  const bob = await signIn(service.url, "bob");
  expect((await askAs(bob, `POST ${sessions}`, {})).status).toBe(404);
  const stranger = await watch(`${service.url.replace("http", "ws")}/ws/screen/`);
  await stranger.closed;
  expect(stranger.news).toEqual([{ type: "error", message: "This live session has ended." }]);
  vi.stubEnv("CHROMIUM_PATH", "/missing");
  const { status, body } = await askAs(anna, `POST ${sessions}`, {});
  expect([status, body.message]).toEqual([503, expect.stringContaining("package chromium")]);
});
