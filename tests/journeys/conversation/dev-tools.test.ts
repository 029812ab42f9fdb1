/*
 * Checks what a script inside the page can do with the app: send and wait through the debug object
 * on window, fake a question, and play prepared replies through the runtime's dev tools. The empty
 * type import loads nothing at run time; it makes the global declarations of that module known to
 * the type checker.
 */
import type {} from "#frontend/thread/dev-tools/debug-object.ts";
import {
  button,
  openMainThread,
  shownPane,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

journey(
  "a driver sends to the thread, waits for it and fakes a question",
  async ({ page, expect }) => {
    await openMainThread(page);
    await page.waitForFunction(() => window.__TOVANE_DEBUG__?.thread);
    const outcome = await page.evaluate(async () => {
      const thread = window.__TOVANE_DEBUG__?.thread;
      await thread?.sendMessage('/play [{"tool":"demo","input":{}},{"text":"Done."}]');
      await thread?.waitForTool("demo", "success");
      await thread?.waitForStreamEnd();
      // No call of the tool has failed, so this wait has to give up after its 10 ms. The error is
      // turned into text to be compared outside the page.
      return thread?.waitForTool("demo", "error", 10).catch(String);
    });
    expect(outcome).toBe("Error: Timeout after 10ms");
    await waitForSavedReply(page, 2);

    await page.evaluate(() => {
      dispatchEvent(new CustomEvent("debug-stream-toggle", { detail: true }));
      window.__TOVANE_DEBUG__?.thread?.mockModeRequest({ intervalMs: 500 });
    });
    await shownPane(page).getByText("Updates:").waitFor();
    let answers = 0;
    page.on("request", (request) => request.url().endsWith("/chat/resume") && answers++);
    // The handle stays with this one element, while button() searches anew. That tells the
    // question that was answered from the one that follows it.
    const first = await button(page, "Switch").elementHandle();
    await first?.click();
    await first?.waitForElementState("hidden");
    await button(page, "Switch").waitFor();
    await page.evaluate(() => window.__TOVANE_DEBUG__?.thread?.stopMockModeRequest?.());
    await button(page, "Switch").waitFor({ state: "detached" });
    // The faked question was answered by a click, yet no answer may have gone to the service.
    expect(answers).toBe(0);

    await page.evaluate(() => window.__TOVANE_RUNTIME__?.devTools.press("demo", "panels"));
    await page.getByRole("button", { name: /3 files edited/ }).waitFor();
    await page.evaluate(() =>
      window.__TOVANE_RUNTIME__?.devTools.press("mock-stream", "multi-tool"),
    );
    await waitForSavedReply(page, 4);
  },
);
