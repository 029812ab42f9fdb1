import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { json } from "node:stream/consumers";
import { build } from "esbuild";
import { WebSocketServer } from "ws";
import { findChromium } from "../helpers/chromium.ts";
import type { Figure } from "./bench.ts";

/** 90 % of the throughput. */
const limit = 1.11;

/**
 * What the multiplexer adds to the cost of a web socket. The browser runs without a driver: that would be
 * told of every frame, at a cost that hides all others.
 */
export async function measureFrames(): Promise<Figure[]> {
  const { outputFiles } = await build({
    entryPoints: ["tests/bench/pages/frames-page.ts"],
    bundle: true,
    format: "esm",
    write: false,
  });
  const server = createServer(async (request, answer) => {
    if (request.method === "POST") server.emit("ratios", await json(request));
    answer.setHeader("Content-Type", "text/html");
    answer.end(`<script type="module">${outputFiles[0]?.text}</script>`);
  });
  new WebSocketServer({ server }).on("connection", (socket) => {
    socket.on("error", () => socket.terminate());
    socket.on("message", (data, binary) => {
      const isHandshake = !binary && (data as Buffer).length < 1_000;
      socket.send(isHandshake ? '{"ch":"_auth","ok":true}' : data, { binary });
    });
  });
  await once(server.listen(0, "127.0.0.1"), "listening");

  const profile = mkdtempSync(join(tmpdir(), "frames-"));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Without a debugging port the browser would end as soon as the page is loaded.
  const flags = ["--headless", "--no-sandbox", "--remote-debugging-port=0"];
  const browser = spawn(findChromium() ?? "", [...flags, `--user-data-dir=${profile}`, url], {
    stdio: "ignore",
    detached: true,
  });
  try {
    const [{ text, bytes }] = await once(server, "ratios", {
      signal: AbortSignal.timeout(300_000),
    });
    return [
      { name: "10,000 text frames, time to a bare socket's", value: text, limit },
      { name: "10,000 binary frames, time to a bare socket's", value: bytes, limit },
    ];
  } finally {
    // Its whole group, since the program on the PATH may be a script in front of the browser.
    if (browser.pid) process.kill(-browser.pid, "SIGKILL");
    server.close();
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  }
}
