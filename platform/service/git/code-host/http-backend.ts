import { spawn } from "node:child_process";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { lastingWrites } from "../checkout/run-git.ts";

export interface BackendRequest {
  request: Request;
  /** Where all repositories lie. */
  folder: string;
  /** Of what is asked, below that folder. */
  path: string;
  /** Who asks; without a name nobody may push. */
  user: string;
}

/** Answers a request of git by the program that it brings for that, in both directions bit by bit. */
export async function answerGit(asked: BackendRequest): Promise<Response> {
  const { body } = asked.request;
  const child = spawn("git", [...lastingWrites, "http-backend"], {
    env: environmentOf(asked),
    stdio: ["pipe", "pipe", "ignore"],
  });
  child.on("error", (error) => child.stdout.destroy(error));
  // Either side may leave before the end.
  if (body) pipeline(Readable.fromWeb(body as never), child.stdin).catch(() => child.kill());
  else child.stdin.end();

  const chunks: AsyncIterator<Buffer> = child.stdout[Symbol.asyncIterator]();
  const { head, rest } = await readHead(chunks);
  const headers = new Headers(
    head.split(/\r?\n/).map((line) => line.split(/:\s*(.*)/s).slice(0, 2) as [string, string]),
  );
  const status = Number.parseInt(headers.get("Status") ?? "200", 10);
  headers.delete("Status");

  async function* content() {
    try {
      yield rest;
      for (let next = await chunks.next(); !next.done; next = await chunks.next()) yield next.value;
    } finally {
      child.kill();
    }
  }
  const stream = Readable.toWeb(Readable.from(content(), { objectMode: false }));
  return new Response(stream as ReadableStream, { status, headers });
}

function environmentOf({ request, folder, path, user }: BackendRequest): NodeJS.ProcessEnv {
  const { headers, method, url } = request;
  return {
    PATH: process.env.PATH,
    // The settings of the machine's owner are for their own repositories.
    GIT_CONFIG_GLOBAL: "/dev/null",
    GIT_CONFIG_NOSYSTEM: "1",
    GIT_PROJECT_ROOT: folder,
    GIT_HTTP_EXPORT_ALL: "1",
    GIT_PROTOCOL: headers.get("Git-Protocol") ?? "",
    PATH_INFO: path,
    QUERY_STRING: new URL(url).search.slice(1),
    REMOTE_USER: user,
    REQUEST_METHOD: method,
    CONTENT_TYPE: headers.get("Content-Type") ?? "",
    HTTP_CONTENT_ENCODING: headers.get("Content-Encoding") ?? "",
    // A large push does not say how long it is.
    ...(headers.has("Content-Length") && { CONTENT_LENGTH: headers.get("Content-Length") ?? "" }),
  };
}

async function readHead(chunks: AsyncIterator<Buffer>) {
  let bytes = Buffer.alloc(0);
  for (;;) {
    const end = /\r?\n\r?\n/.exec(bytes.toString("latin1"));
    if (end) {
      const head = bytes.toString("latin1", 0, end.index);
      return { head, rest: bytes.subarray(end.index + end[0].length) };
    }
    const next = await chunks.next();
    if (next.done) throw new Error("git http-backend has not answered");
    bytes = Buffer.concat([bytes, next.value]);
  }
}
