/*
 * Measures two quick paths of the page: whether a pushed change beats the synced row, and how much
 * the multiplexer adds to a bare WebSocket. The first part renames a space and has the page
 * compare row and overlay. The second points the page's multiplexer at a local echo server, so it
 * has to come last, after the pushes from the real service have been counted.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import type { Page } from "playwright-core";
import { WebSocketServer } from "ws";
import { signIn, type TestUser } from "#platform/service/sync/testing.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./browser-profile.ts";

const pushes = 300;
const rounds = 15;

/** Whether the quick lines to the service are as quick as they are meant to be. */
export async function measureRealtime(url: string): Promise<Figure[]> {
  const profile = await openProfile(url);
  // Port 0 lets the system choose a free one, which is read from address() once the server
  // listens.
  const echo = new WebSocketServer({ host: "127.0.0.1", port: 0 });
  echo.on("connection", (socket) =>
    socket.on("message", (data, binary) => {
      // The multiplexer's handshake needs an answer of its own. Other frames go back as they came,
      // text as text and binary as binary.
      const isHandshake = !binary && String(data).startsWith('{"ch":"_auth"');
      socket.send(isHandshake ? '{"ch":"_auth","ok":true}' : data, { binary });
    }),
  );
  try {
    await once(echo, "listening");
    const user = await signIn(url, "realtime");
    const listening = profile.context.waitForEvent("response", (answer) =>
      answer.url().includes("/broadcast/subscribe"),
    );
    const [page] = await Promise.all([profile.openAs("realtime"), listening]);
    const late = (100 * (await countLatePushes(page, user))) / pushes;
    const echoUrl = `ws://127.0.0.1:${(echo.address() as AddressInfo).port}`;
    const { text, bytes } = await compareFrames(page, echoUrl);
    const limit = 1.11;
    return [
      { name: "Changes that sync brings before their push", value: late, limit: 1, unit: " %" },
      { name: "10,000 text frames, time to a bare socket's", value: text, limit },
      { name: "10,000 binary frames, time to a bare socket's", value: bytes, limit },
    ];
  } finally {
    await profile.close();
    echo.close();
  }
}

/** Renames the space again and again, and looks at the overlay as each row arrives. */
async function countLatePushes(page: Page, { spaceId, upload }: TestUser): Promise<number> {
  let report: (wasKnown: boolean) => void = () => {};
  await page.exposeFunction("reportRow", (wasKnown: boolean) => report(wasKnown));
  const nextRow = () =>
    new Promise<boolean>((resolve) => {
      report = resolve;
    });
  // Taken before the watch starts, so that the very first row already has somewhere to report to.
  const firstRow = nextRow();
  await page.evaluate((id) => {
    const { db, instant } = window.__TOVANE_RUNTIME__ ?? {};
    const { reportRow } = window as unknown as { reportRow: typeof report };
    // True when the overlay already holds the name that sync has just brought, which means the
    // push was first.
    const onRows = ([row]: { name?: unknown }[]) =>
      reportRow(instant?.getOverlay("spaces", id, "name") === row?.name);
    db?.watchRows("SELECT name FROM spaces", [], onRows, (deliver) => deliver());
  }, spaceId);
  await firstRow;

  let late = 0;
  for (let number = 0; number < pushes; number++) {
    const wasKnown = nextRow();
    // Each name is new, so each upload really changes the row that the page watches.
    await upload([{ table: "spaces", op: "PATCH", id: spaceId, data: { name: `No. ${number}` } }]);
    if (!(await wasKnown)) late++;
  }
  return late;
}

/** Sends frames of 1 KB there and back, through the multiplexer and through a socket without it. */
function compareFrames(page: Page, echoUrl: string) {
  return page.evaluate(
    async ([address, times]) => {
      const { api, mux } = window.__TOVANE_RUNTIME__ ?? {};
      if (!api || !mux) throw new Error("The page has no runtime");
      // Both sockets deliver into this one slot, so only one measurement may run at a time.
      let onFrame = (_frame?: unknown) => {};
      const bare = new WebSocket(address);
      bare.binaryType = "arraybuffer";
      // Text is parsed here too, since the multiplexer hands over parsed frames. Otherwise the
      // bare socket would be spared that work.
      bare.onmessage = ({ data }) => onFrame(typeof data === "string" ? JSON.parse(data) : data);
      await new Promise((resolve) => bare.addEventListener("open", resolve));
      // Has to come before connect, so that the multiplexer opens its socket to the echo server.
      Object.defineProperty(api, "wsBaseUrl", { value: address });
      // Goes on only when the channel reports a connection, so connecting is not part of the first
      // time.
      await new Promise<void>((onReconnect) => {
        const receive = (frame: unknown) => onFrame(frame);
        mux.registerChannel("term", { onJson: receive, onBinary: receive, onReconnect });
        mux.connect("space");
      });

      const msFor = (send: () => void) =>
        new Promise<number>((resolve) => {
          const startedAt = performance.now();
          let missing = 10_000;
          // Set before the first send. The time ends when the last of the 10,000 answers is in,
          // not when the last frame is sent.
          onFrame = () => --missing === 0 && resolve(performance.now() - startedAt);
          for (let frame = 0; frame < 10_000; frame++) send();
        });
      // In turns, so that whatever else the machine does hits both.
      const ratioOf = async (sendMuxed: () => void, sendBare: () => void) => {
        const ratios: number[] = [];
        while (ratios.length < times)
          ratios.push((await msFor(sendMuxed)) / (await msFor(sendBare)));
        // Sorted as numbers, the middle of 15 ratios is at index 15 >> 1, which is 7.
        return ratios.sort((a, b) => a - b)[times >> 1] as number;
      };
      const message = { data: "x".repeat(1_024) };
      const payload = new Uint8Array(1_024);
      return {
        text: await ratioOf(
          () => mux.sendJson("term:1", message),
          () => bare.send(JSON.stringify(message)),
        ),
        bytes: await ratioOf(
          () => mux.sendBinary("term:1", payload),
          () => bare.send(payload),
        ),
      };
    },
    [echoUrl, rounds] as const,
  );
}
