import { Readable } from "node:stream";
import { documentStart, documentType } from "#shared/file-host-bridge/document-type.ts";
import { injectFileHostBridge } from "#shared/file-host-bridge/file-host-bridge.ts";
import { type OpenFile, openStoredFile } from "../files/open-file.ts";

/** The markup goes before the end of the body, so nothing but the end of a document is read whole. */
const endLength = 65_536;

/** A document with the script by which the frame around it learns its height. */
export async function withBridge(document: OpenFile): Promise<OpenFile> {
  const endStart = Math.max(0, document.size - endLength);
  const end = await document.read(endStart, document.size);
  const beginning = await document.read(0, Math.min(documentStart, document.size));
  // Whatever the encoding, each byte comes back as it was: the markup itself is ASCII.
  const endWithBridge = Buffer.from(injectFileHostBridge(end.toString("latin1")), "latin1");

  async function* read(from: number, to: number) {
    if (from < endStart) yield* document.stream(from, Math.min(to, endStart));
    if (to > endStart) yield endWithBridge.subarray(Math.max(0, from - endStart), to - endStart);
  }
  return {
    ...document,
    mimeType: documentType(beginning),
    size: endStart + endWithBridge.length,
    stream: (from, to) => Readable.from(read(from, to)).once("close", () => document.close()),
  };
}

/** Shows the picture at its own address: an SVG in a frame has no body, so nothing could report its height. */
export function pictureDocument(): OpenFile {
  const html = `<!doctype html>
<body style="margin: 0"><img src="?picture" alt="" style="display: block; max-width: 100%"></body>`;
  const content = new TextEncoder().encode(html);
  return openStoredFile({ mimeType: "text/html; charset=utf-8", content });
}
