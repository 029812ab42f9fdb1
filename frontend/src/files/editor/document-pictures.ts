import { ForeignPictures } from "#shared/runtime/conversation/thread/display/foreign-pictures.ts";
import type { FileContent } from "#shared/runtime/files/open-file/file-content.ts";
import type { PictureGate } from "../../components/picture-gate.ts";
import { runtime } from "../../runtime.ts";

const gates = new WeakMap<FileContent, { key: string; gate: PictureGate }>();

/** An agent can write a document and open it, so its pictures of other hosts wait as those in a reply do. */
export function pictureGateOf(content: FileContent): PictureGate {
  const { computerId, containerId, filePath } = content;
  const key = `file:${containerId ?? computerId}:${filePath}`;
  const known = gates.get(content);
  if (known?.key === key) return known.gate;
  const gate = new ForeignPictures({ runtime, threadId: key });
  gates.set(content, { key, gate });
  return gate;
}
