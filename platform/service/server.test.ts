import { once } from "node:events";
import { type IncomingMessage, request } from "node:http";
import { type AddressInfo, createServer } from "node:net";
import { networkInterfaces } from "node:os";
import { json } from "node:stream/consumers";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { Service } from "./app.ts";
import type { TestService } from "./contract.ts";
import { serve } from "./server.ts";
import { startTestService } from "./testing.ts";

let service: TestService;

beforeAll(async () => {
  service = await startTestService();
});
afterAll(() => service.close());

function post(headers: Record<string, string>) {
  return request(`${service.url}/auth/send-code`, { method: "POST", headers });
}

async function answerTo(outgoing: ReturnType<typeof request>) {
  const [answer] = (await once(outgoing, "response")) as [IncomingMessage];
  return { status: answer.statusCode, body: await json(answer) };
}

test.each([
  ["is too large", { "Content-Length": String(2 ** 40) }, 413],
  [
    "is large, for a token that does not hold",
    { Authorization: "Bearer x", "Content-Length": String(2 ** 27) },
    401,
  ],
  ["may grow without end", { "Transfer-Encoding": "chunked" }, 411],
])("refuses a request that %s before it has come", async (_name, headers, status) => {
  const outgoing = post(headers);
  outgoing.on("error", () => {});
  outgoing.write("{");
  expect((await answerTo(outgoing)).status).toBe(status);
  outgoing.destroy();
});

test("answers a request that offers a protocol it does not speak", async () => {
  const body = JSON.stringify({ email: "anna@test.example" });
  const headers = { Connection: "Upgrade, HTTP2-Settings", Upgrade: "h2c", "HTTP2-Settings": "" };
  const outgoing = post({ ...headers, "Content-Length": String(body.length) });
  outgoing.end(body);
  expect(await answerTo(outgoing)).toEqual({ status: 200, body: { codePage: "/dev/inbox" } });
});

const hasIPv6 = Object.values(networkInterfaces()).some((found) =>
  found?.some(({ address }) => address === "::1"),
);

test.runIf(hasIPv6)(
  "answers where browsers look first, and nowhere unless it has both",
  async () => {
    const { port } = new URL(service.url);
    const body = JSON.stringify({ email: "anna@test.example" });
    const answer = await fetch(`http://[::1]:${port}/auth/send-code`, { method: "POST", body });
    // So it knows the owner there too.
    expect(await answer.json()).toEqual({ codePage: "/dev/inbox" });

    const other = createServer().listen(0, "::1");
    await once(other, "listening");
    const { port: taken } = other.address() as AddressInfo;
    const prepare = vi.fn();
    await expect(serve(taken, prepare)).rejects.toThrow(`Port ${taken} is taken`);
    expect(prepare).not.toHaveBeenCalled();
    await expect(fetch(`http://127.0.0.1:${taken}`)).rejects.toThrow();
    other.close();
  },
);

test("breaks an answer off that is shorter than it was announced", { timeout: 5000 }, async () => {
  const fetchShort = () => new Response("one", { headers: { "Content-Length": "5" } });
  const { server, url } = await serve(
    0,
    () => ({ app: { fetch: fetchShort }, noteConnection() {} }) as never as Service,
  );
  await expect(fetch(url).then((answer) => answer.text())).rejects.toThrow();
  server.close();
});
