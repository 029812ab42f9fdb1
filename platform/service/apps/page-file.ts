import { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import type { Context } from "hono";
import type { AppMethods } from "#shared/types/app-preview.ts";
import type { ComputerLine } from "../computers/computer-line.ts";
import { type OpenFile, openStoredFile } from "../files/open-file.ts";
import { serveFile } from "../files/serve-file.ts";

/** What a page of an app answers to a request, in the place where it runs. */
export interface PageFile {
  status: number;
  file: OpenFile;
}

export async function openPageFile(
  line: ComputerLine,
  asked: AppMethods["apps.page"]["params"],
): Promise<PageFile> {
  const { data = "", size, status, type } = await line.call("apps.page", asked);
  const file = openStoredFile({ mimeType: type, content: Buffer.from(data, "base64") });
  if (size === undefined) return { status, file };
  const stream = (start: number, end: number) =>
    Readable.from(line.streamBytes("apps.page", { ...asked, start, end }));
  const read = (start: number, end: number) => buffer(stream(start, end));
  return { status, file: { ...file, size, read, stream } };
}

/** Players go to a place in a film by asking for a part of it. */
export async function servePageFile(
  c: Context,
  { status, file }: PageFile,
  headers: Record<string, string>,
): Promise<Response> {
  const answer = await serveFile(c, file, headers);
  return status === 200 ? answer : new Response(answer.body, { headers: answer.headers, status });
}
