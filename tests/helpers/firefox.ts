import { spawn } from "node:child_process";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import WebSocket from "ws";
import { findProgram } from "#shared/device/chromium/find-program.ts";

export const firefox = findProgram("firefox-esr") ?? findProgram("firefox");

/** A page in Firefox, which is driven by the protocol that it speaks itself. */
export class FirefoxPage {
  private constructor(
    private readonly socket: WebSocket,
    private readonly context: string,
    readonly close: () => Promise<void>,
  ) {}

  static async open(url: string): Promise<FirefoxPage> {
    const profile = await mkdtemp(join(tmpdir(), "tovane-firefox-"));
    const args = ["--headless", "--no-remote", "--profile", profile, "--remote-debugging-port=0"];
    const browser = spawn(String(firefox), args, {
      env: { ...process.env, HOME: profile },
      stdio: ["ignore", "ignore", "pipe"],
    });
    const ended = new Promise((resolve) => browser.once("exit", resolve));
    const close = async () => {
      browser.kill();
      await ended;
      await rm(profile, { recursive: true, force: true });
    };
    const address = await new Promise<string>((resolve, reject) => {
      createInterface(browser.stderr).on("line", (line) => {
        const [, found] = /BiDi listening on (ws:\S+)/.exec(line) ?? [];
        if (found) resolve(found);
      });
      ended.then(() => reject(new Error("Firefox did not start.")));
    });
    const socket = new WebSocket(`${address}/session`);
    await new Promise((resolve) => socket.once("open", resolve));
    await ask(socket, "session.new", { capabilities: {} });
    const { contexts } = await ask(socket, "browsingContext.getTree", {});
    const page = new FirefoxPage(socket, contexts[0].context, close);
    await ask(socket, "browsingContext.navigate", { context: page.context, url, wait: "complete" });
    return page;
  }

  async text(): Promise<string> {
    const { result } = await ask(this.socket, "script.evaluate", {
      expression: "document.body.innerText",
      target: { context: this.context },
      awaitPromise: false,
    });
    return result.value;
  }

  /** Into what has the keyboard, with Enter at the end. */
  async enter(text: string): Promise<void> {
    const actions = [...text, "\uE007"].flatMap((value) => [
      { type: "keyDown", value },
      { type: "keyUp", value },
    ]);
    const keys = { type: "key", id: "keyboard", actions };
    await ask(this.socket, "input.performActions", { context: this.context, actions: [keys] });
  }
}

let lastId = 0;

// biome-ignore lint/suspicious/noExplicitAny: each answer has a shape of its own.
function ask(socket: WebSocket, method: string, params: object): Promise<any> {
  const id = ++lastId;
  socket.send(JSON.stringify({ id, method, params }));
  return new Promise((resolve, reject) => {
    const read = (data: WebSocket.RawData) => {
      const answer = JSON.parse(String(data));
      if (answer.id !== id) return;
      socket.off("message", read);
      if (answer.type === "error") reject(new Error(`${method}: ${answer.message}`));
      else resolve(answer.result);
    };
    socket.on("message", read);
  });
}
