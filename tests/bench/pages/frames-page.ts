import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import { MuxClient } from "#shared/runtime/ground/realtime/mux-client.ts";

// Sends frames of 1 KB there and back, through the multiplexer and through a socket without it.

const frames = 10_000;
const rounds = 9;
const wsBaseUrl = `ws://${location.host}`;

let onFrame = (_frame: unknown) => {};

const bare = new WebSocket(wsBaseUrl);
bare.binaryType = "arraybuffer";
bare.onmessage = ({ data }) => onFrame(typeof data === "string" ? JSON.parse(data) : data);
await new Promise((resolve) => bare.addEventListener("open", resolve));

const mux = new MuxClient({
  api: { wsBaseUrl },
  auth: { getAuthToken: () => "token" },
  server: { onWsConnected() {}, onWsDisconnected() {} },
} as unknown as AppRuntime);
await new Promise<void>((onReconnect) => {
  const receive = (frame: unknown) => onFrame(frame);
  mux.registerChannel("term", { onJson: receive, onBinary: receive, onReconnect });
  mux.connect("space");
});

function msFor(send: () => void): Promise<number> {
  return new Promise((resolve) => {
    const startedAt = performance.now();
    let missing = frames;
    onFrame = () => --missing === 0 && resolve(performance.now() - startedAt);
    for (let frame = 0; frame < frames; frame++) send();
  });
}

/** In turns, so that whatever else the machine does hits both. */
async function medianRatio(sendMuxed: () => void, sendBare: () => void) {
  const ratios: number[] = [];
  while (ratios.length < rounds) ratios.push((await msFor(sendMuxed)) / (await msFor(sendBare)));
  return ratios.sort((a, b) => a - b)[rounds >> 1];
}

const message = { data: "x".repeat(1_024) };
const payload = new Uint8Array(1_024);
const text = await medianRatio(
  () => mux.sendJson("term:1", message),
  () => bare.send(JSON.stringify(message)),
);
const bytes = await medianRatio(
  () => mux.sendBinary("term:1", payload),
  () => bare.send(payload),
);
await fetch("/ratios", { method: "POST", body: JSON.stringify({ text, bytes }) });
