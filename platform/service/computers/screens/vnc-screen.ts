import { type ChildProcess, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { connect } from "node:net";
import { join } from "node:path";
import { pipeline, type Readable } from "node:stream";
import { createWebSocketStream, type WebSocket } from "ws";
import { findProgram } from "#shared/device/chromium/find-program.ts";
import { guardGroup } from "#shared/device/process-guard.ts";
import { type Screen, type ScreenStart, screenSize, startScreenBrowser } from "./screen.ts";
import { addKeys } from "./screen-keys.ts";

const cookieName = "MIT-MAGIC-COOKIE-1";

export function hasVncServer(): boolean {
  return findProgram("Xvnc") !== undefined;
}

/** A real X display, whose server also speaks the protocol of remote screens. */
export class VncScreen implements Screen {
  readonly protocol = "vnc";

  get display(): string {
    return this.environment.DISPLAY;
  }

  private constructor(
    private readonly server: ChildProcess,
    private readonly socketPath: string,
    readonly environment: { DISPLAY: string; XAUTHORITY: string },
    readonly ended: Promise<void>,
  ) {}

  static async start({ address, folder }: ScreenStart): Promise<Screen> {
    const cookies = join(folder, "cookies");
    const socketPath = join(folder, "rfb");
    writeFileSync(cookies, cookieFile(), { mode: 0o600 });
    const { width, height } = screenSize;
    const args = [
      ...["-displayfd", "3", "-geometry", `${width}x${height}`, "-depth", "24"],
      // Without the cookie every user of this machine could open the screen, without the next four options the
      // whole network, and nobody would be asked for a password.
      ...["-auth", cookies, "-rfbunixpath", socketPath, "-rfbport", "-1"],
      ...["-SecurityTypes", "None", "-nolisten", "tcp"],
    ];
    const server = spawn("Xvnc", args, {
      stdio: ["ignore", "ignore", "ignore", "pipe"],
      detached: true,
    });
    const ended = once(server, "exit").then(
      () => {},
      () => {},
    );
    const release = server.pid ? guardGroup(server.pid) : () => {};
    void ended.then(release);
    try {
      const display = `:${await readDisplay(server, ended)}`;
      const args = [`--app=${address}`, "--window-position=0,0"];
      const environment = { DISPLAY: display, XAUTHORITY: cookies };
      await addKeys(display, environment, folder);
      const browser = await startScreenBrowser(folder, args, environment);
      // Each is of no use without the other. The browser ends with its display.
      browser.process.once("exit", () => server.kill());
      return new VncScreen(server, socketPath, environment, ended);
    } catch (error) {
      server.kill();
      throw error;
    }
  }

  show(socket: WebSocket): void {
    const viewer = createWebSocketStream(socket);
    pipeline(viewer, connect(this.socketPath), viewer, () => socket.close());
  }

  close(): void {
    this.server.kill();
  }
}

/** The server tells it once it can be used. */
async function readDisplay(server: ChildProcess, ended: Promise<void>): Promise<string> {
  const output = server.stdio[3] as Readable;
  const told = once(output, "data").then(([data]) => String(data).trim());
  const number = await Promise.race([told, ended]);
  if (number) return number;
  throw new Error("Xvnc did not start.");
}

/** In the form of Xauthority files: a cookie for a display of any host and number. */
function cookieFile(): Buffer {
  const anyHost = Buffer.from([0xff, 0xff]);
  const texts = ["", "", cookieName, randomBytes(16)].map((text) => {
    const bytes = Buffer.from(text as string);
    const length = Buffer.alloc(2);
    length.writeUInt16BE(bytes.length);
    return Buffer.concat([length, bytes]);
  });
  return Buffer.concat([anyHost, ...texts]);
}
