/*
 * Puts two long drafts into the message box, one after the other, while a single mocked reply
 * streams, and counts late keys in each. The drafts differ only in their separator, so the figures
 * set many lines against one.
 */
import { editorOf, messageBox, openMainThread, send } from "../helpers/page/thread-pane.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { countLateKeys } from "./meters/late-keys.ts";

const mentionCount = 50;
const link = "[Trips](https://app.tovane.example/ref/thread/trips)";
const words = "some words of a long draft ".repeat(37);

/** Keys in a draft of 50,000 characters with 50 mentions, while a reply streams beside it. */
export async function measureTyping(url: string): Promise<Figure[]> {
  const profile = await openProfile(url);
  try {
    const page = await profile.context.newPage();
    await openMainThread(page);
    await send(page, "[mock:rate,200,60]");
    const box = editorOf(messageBox(page));

    const figures: Figure[] = [];
    for (const [shape, separator] of [
      ["50 lines", "\n"],
      ["one line", " "],
    ]) {
      // 27 characters 37 times make 999, so 50 pieces come to 49,950 beside the links.
      const draft = Array(mentionCount).fill(`${link} ${words}`).join(separator);
      await page.evaluate(
        (text) => window.__TOVANE_RUNTIME__?.panes.chat.tab?.content?.composer.input.setText(text),
        draft,
      );
      // The index starts at zero: this waits for the fiftieth mention, so no key is pressed before
      // the draft is drawn.
      await box
        .getByText("Trips")
        .nth(mentionCount - 1)
        .waitFor();
      await box.focus();
      const name = `Keys in a long draft of ${shape}: late, of 100`;
      figures.push({ name, value: await countLateKeys(page), limit: 5 });
    }
    const isStreaming = await page.evaluate(
      () => window.__TOVANE_RUNTIME__?.panes.chat.tab?.isStreaming,
    );
    if (!isStreaming) throw new Error("The reply ended before the typing did");
    return figures;
  } finally {
    await profile.close();
  }
}
