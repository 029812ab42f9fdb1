import type { PreviewHostMessage } from "#shared/file-host-bridge/preview-messages.ts";

/** A document that hangs tells nothing. */
const answersWithinMs = 1_000;

/** What the document in a frame has in its `localStorage`, as JSON. Empty when it doesn't say. */
export function storedIn(frame?: HTMLIFrameElement | null): Promise<string> {
  const question: PreviewHostMessage = { type: "tovane-preview-stored" };
  return new Promise((resolve) => {
    const onMessage = ({ data, source }: MessageEvent) => {
      if (source === frame?.contentWindow && data?.type === question.type) end(`${data.stored}`);
    };
    const end = (stored: string) => {
      window.removeEventListener("message", onMessage);
      resolve(stored);
    };
    window.addEventListener("message", onMessage);
    setTimeout(end, answersWithinMs, "");
    frame?.contentWindow?.postMessage(question, "*");
  });
}
