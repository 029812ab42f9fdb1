import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { readFile } from "node:fs/promises";
import { endianness, homedir } from "node:os";
import { dirname, join } from "node:path";
import type { ExtensionContext } from "./extension-context.ts";
import type { Messages, PortEnd } from "./messages.ts";
import type { RuntimeWord } from "./protocol.ts";
import type { RunningExtension } from "./running-extension.ts";

/** How a program says that extensions may call it. */
interface RegisteredProgram {
  path: string;
  allowed_origins?: string[];
}

/** A program that doesn't end by itself when nobody talks to it any more. */
const lastWordMs = 2000;

const exited = "Native host has exited.";

const isLittle = endianness() === "LE";

/** Each program registers itself in one of these. */
function folders(): string[] {
  const own = process.env.XDG_CONFIG_HOME || join(homedir(), ".config");
  return [
    join(own, "chromium/NativeMessagingHosts"),
    join(own, "google-chrome/NativeMessagingHosts"),
    "/etc/chromium/native-messaging-hosts",
    "/etc/opt/chrome/native-messaging-hosts",
  ];
}

async function findProgram({ extension, kind }: ExtensionContext, name: string): Promise<string> {
  const notFound = new Error("Specified native messaging host not found.");
  const mayAsk = (kind === "worker" || kind === "page") && extension.has("nativeMessaging");
  if (!mayAsk || !/^[\w.]+$/.test(name)) throw notFound;
  for (const folder of folders()) {
    const text = await readFile(join(folder, `${name}.json`), "utf8").catch(() => null);
    if (text === null) continue;
    const program = JSON.parse(text) as RegisteredProgram;
    if (program.allowed_origins?.includes(originOf(extension))) return program.path;
    throw new Error("Access to the specified native messaging host is forbidden.");
  }
  throw notFound;
}

const originOf = ({ id }: RunningExtension) => `chrome-extension://${id}/`;

/** A program of this machine that an extension talks to. Each message follows its length. */
class NativeProgram {
  private unread = Buffer.alloc(0);

  constructor(
    private readonly child: ChildProcessWithoutNullStreams,
    private readonly receive: (message: unknown) => void,
    noteEnd: () => void,
  ) {
    child.stdout.on("data", (chunk: Buffer) => this.read(chunk));
    child.on("close", noteEnd);
    for (const part of [child, child.stdin]) part.on("error", () => {});
  }

  send(message: unknown) {
    const text = Buffer.from(JSON.stringify(message));
    const length = Buffer.alloc(4);
    if (isLittle) length.writeUInt32LE(text.length);
    else length.writeUInt32BE(text.length);
    this.child.stdin.write(Buffer.concat([length, text]));
  }

  end() {
    this.child.stdin.end();
    setTimeout(() => this.child.kill(), lastWordMs).unref();
  }

  private read(chunk: Buffer) {
    this.unread = Buffer.concat([this.unread, chunk]);
    while (this.unread.length >= 4) {
      const end = 4 + (isLittle ? this.unread.readUInt32LE() : this.unread.readUInt32BE());
      if (this.unread.length < end) return;
      const text = this.unread.toString("utf8", 4, end);
      this.unread = this.unread.subarray(end);
      this.receive(JSON.parse(text));
    }
  }
}

async function start(
  caller: ExtensionContext,
  name: string,
  receive: (message: unknown) => void,
  noteEnd: () => void,
) {
  const path = await findProgram(caller, name);
  const child = spawn(path, [originOf(caller.extension)], {
    cwd: dirname(path),
    stdio: ["pipe", "pipe", "inherit"],
  }) as unknown as ChildProcessWithoutNullStreams;
  return new NativeProgram(child, receive, noteEnd);
}

/** `runtime.sendNativeMessage`: the program has one answer to give. */
export async function askProgram(caller: ExtensionContext, name: string, message: unknown) {
  let take: (message: unknown) => void = () => {};
  let noteEnd = () => {};
  const answered = new Promise((resolve, reject) => {
    take = resolve;
    noteEnd = () => reject(new Error(exited));
  });
  const program = await start(caller, name, take, noteEnd);
  program.send(message);
  return answered.finally(() => program.end());
}

/** `runtime.connectNative`: the other end of the port. */
export async function connectProgram(
  caller: ExtensionContext,
  name: string,
  messages: Messages,
): Promise<PortEnd> {
  let portId = "";
  const end: PortEnd = {
    number: 0,
    listens: new Set(["runtime.onConnect"]),
    send(...word: RuntimeWord) {
      if (word[0] === "port-open") portId = word[1];
      else if (word[0] === "port-message") program.send(word[2]);
      else if (word[0] === "port-close") program.end();
    },
  };
  const program = await start(
    caller,
    name,
    (message) => void messages.post(end, portId, message),
    () => void messages.close(end, portId, exited),
  );
  return end;
}
