/*
 * Shows a remote screen in the gallery and uses it with mouse, keyboard and clipboard, once over a
 * protocol of pictures and JSON and once over VNC. The test is the far side itself: openViewer
 * starts a WebSocket server, has the viewer connect to it and hands back what the serve function
 * made of the socket. What the viewer sends is gathered in a list that keeps growing, and the
 * journeys poll that list. The order matters, as the expected lists are compared whole.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import type { Locator, Page } from "playwright-core";
import { onTestFinished } from "vitest";
import { type WebSocket, WebSocketServer } from "ws";
import type { LiveSessionNews, LiveSessionRequest } from "#shared/types/live-session.ts";
import { drawnPicture } from "../../helpers/page/pictures.ts";
import { button } from "../../helpers/page/thread-pane.ts";
import { copiedText, serveVnc } from "../../helpers/vnc-server.ts";
import { copyingJourney } from "../journey.ts";

// The first journey scrolls to the heading "Accounts" to get the screen out of view, so that
// section has to be shown.
copyingJourney.override({ gallerySections: ["Accounts", "Tabs"] });

const size = { width: 200, height: 100 };

/** Opens a viewer on a stream that the test itself serves. */
async function openViewer<Served>(
  gallery: Page,
  protocol: string,
  serve: (socket: WebSocket) => Served,
) {
  // Port 0 lets the system choose a free one, which is read from the server once it listens.
  const server = new WebSocketServer({ host: "127.0.0.1", port: 0 });
  onTestFinished(() => server.close());
  // Set up before the viewer is told to connect, so the connection cannot be missed.
  const served = once(server, "connection").then(([socket]) => serve(socket));
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  await gallery.getByRole("textbox", { name: "Stream" }).fill(`ws://127.0.0.1:${port}/`);
  await button(gallery, protocol).click();
  const answers = await served;
  // No frames come while it is out of view.
  await gallery.locator("[role=application]").evaluate((viewer) => viewer.scrollIntoView());
  const screen = gallery.getByRole("application", { name: "Screen" });
  await screen.waitFor();
  return { screen, served: answers };
}

/** Presses in the middle of the right half of the picture, which is drawn whole, and then beside it. */
async function clickTwice(gallery: Page, screen: Locator) {
  const { x = 0, y = 0, width = 0, height = 0 } = (await screen.boundingBox()) ?? {};
  // The picture keeps its proportions, so the tighter side decides. In a box of 600 by 200 the
  // scale is min(3, 2) = 2, and the picture is 400 wide with 100 free on both sides.
  const scale = Math.min(width / size.width, height / size.height);
  // Within one pixel of the screen, and not on its edge.
  const middle = { x: x + width / 2 + 0.4 * scale, y: y + height / 2 + 0.4 * scale };
  // In that box this is 400.8 from the left. Less the free 100 and divided by 2 it gives 150.4, so
  // the far side hears of 150. The height gives 100.8 / 2 = 50.4, so 50.
  await gallery.mouse.click(middle.x + (size.width / 4) * scale, middle.y);
  // Lies beside the picture only if the box is wide enough to leave more than 5 pixels free there.
  // Such a press must send nothing.
  await gallery.mouse.click(x + 5, middle.y);
}

/** Leaves a text to paste, and answers what is copied from then on. */
async function collectCopies(gallery: Page) {
  // Written before writeText is replaced below, so this text is not among the copies.
  await gallery.evaluate(() => navigator.clipboard.writeText("copied here"));
  const copies: string[] = [];
  await gallery.exposeFunction("collectCopy", (text: string) => void copies.push(text));
  // From here on a copy goes into the test's list and no longer to the clipboard, so a later paste
  // still finds "copied here". The function has to be exposed first.
  await gallery.evaluate("navigator.clipboard.writeText = collectCopy");
  return copies;
}

const pressAll = async ({ keyboard }: Page, keys: string[]) => {
  for (const key of keys) await keyboard.press(key);
};

copyingJourney("a screen that comes as pictures is seen and used", async ({ gallery, expect }) => {
  const { buffer } = await drawnPicture(gallery, "frame.jpeg", size.width, size.height);
  const image = buffer.toString("base64");
  const requests: LiveSessionRequest[] = [];
  const { screen, served } = await openViewer(gallery, "Frames", (socket) => {
    // Listens before the first frame goes out, so that its answer is not missed.
    socket.on("message", (text) => requests.push(JSON.parse(String(text))));
    const send = (news: LiveSessionNews) => socket.send(JSON.stringify(news));
    const sendFrame = (frameId: number) => send({ type: "frame", frameId, image, ...size });
    sendFrame(1);
    return { send, sendFrame };
  });
  const { send, sendFrame } = served;
  for (const frameId of [2, 3]) sendFrame(frameId);
  // Each frame has to be acknowledged once, and in order.
  await expect
    .poll(() => requests.flatMap((request) => (request.type === "ack" ? [request.frameId] : [])))
    .toEqual([1, 2, 3]);

  const copies = await collectCopies(gallery);
  await clickTwice(gallery, screen);
  await pressAll(gallery, ["/", "Tab", "Control+Shift+A", "Control+v"]);
  // As the system does with a text that it has composed.
  await gallery.keyboard.insertText("é");
  const inputs = () =>
    requests.flatMap((request) => (request.type === "input" ? [request.input] : []));
  // The middle is 100, 50, and a quarter of the width is 50 more.
  const place = { x: 150, y: 50 };
  // Compared whole, so one input too many fails as well. The second click is missing because it
  // fell beside the picture. Held keys are named again with each new one, and for Control+v the
  // text itself is sent in place of the "v".
  const all = [
    { kind: "mouse", action: "move", ...place },
    { kind: "mouse", action: "down", ...place, button: "left" },
    { kind: "mouse", action: "up", ...place, button: "left" },
    { kind: "key", keys: ["/"] },
    { kind: "key", keys: ["tab"] },
    { kind: "key", keys: ["control"] },
    { kind: "key", keys: ["control", "shift"] },
    { kind: "key", keys: ["control", "shift", "A"] },
    { kind: "key", keys: ["control"] },
    { kind: "clipboard", text: "copied here" },
    { kind: "key", keys: ["é"] },
  ];
  await expect.poll(inputs).toEqual(all);
  send({ type: "clipboard", text: "by the user", timestamp: 1 });
  await expect.poll(() => copies).toEqual(["by the user"]);

  // From here on the keyboard is elsewhere, and then the screen out of view.
  await gallery.getByRole("textbox", { name: "Stream" }).focus();
  await gallery.keyboard.press("Control+v");
  send({ type: "clipboard", text: "by the agent", timestamp: 2 });
  await gallery.getByRole("heading", { name: "Accounts" }).scrollIntoViewIfNeeded();
  // The paste into the text box came earlier, so an input wrongly sent for it should be in the
  // list by the time this arrives.
  await expect
    .poll(() => requests.filter(({ type }) => type === "visibility").at(-1))
    .toEqual({ type: "visibility", visible: false });
  expect(inputs()).toEqual(all);
  expect(copies).toEqual(["by the user"]);
});

copyingJourney(
  "a screen that speaks the protocol of VNC is seen and used",
  async ({ gallery, expect }) => {
    const { screen, served } = await openViewer(gallery, "VNC", (socket) => ({
      socket,
      log: serveVnc(socket, size.width, size.height),
    }));
    const { socket, log } = served;
    const copies = await collectCopies(gallery);
    await clickTwice(gallery, screen);
    await pressAll(gallery, ["/", "Tab", "Control+v"]);
    const control = "ffe3";
    // Left out are movements without a pressed button, and the releases of two keys that this
    // journey does not press.
    await expect
      .poll(() => log.filter((line) => !/^pointer 0|^key up ffe[9b]/.test(line)))
      .toEqual([
        "pointer 1 150,50",
        ...["key down 2f", "key up 2f", "key down ff09", "key up ff09"],
        `key down ${control}`,
        "clipboard copied here",
        ...[`key down ${control}`, "key down 76", "key up 76", `key up ${control}`],
      ]);
    socket.send(copiedText("by the user"));
    await expect.poll(() => copies).toEqual(["by the user"]);

    // A shortcut of the program leads away while its keys are held.
    await gallery.keyboard.down("Control");
    // Awaited first, so that the release below is known to come from the change of focus.
    await expect.poll(() => log.at(-1)).toBe(`key down ${control}`);
    await gallery.getByRole("textbox", { name: "Stream" }).focus();
    // The key is still held here. Without this release the far side would take later keys as
    // shortcuts.
    await expect.poll(() => log.at(-1)).toBe(`key up ${control}`);
    await gallery.keyboard.up("Control");

    socket.close();
    await gallery.getByRole("alert").getByText("Connection lost").waitFor();
    await gallery.getByRole("log").getByText("screen: Connection lost").waitFor();
  },
);
