/*
 * Plays a scripted turn in which the agent writes a file, opens it in a tab, and then tries the
 * other tab actions on it. The answers are read back from the reply's segments in the order of the
 * calls, together with the panes that are left, and compared one by one. The closing text proves
 * that the turn went on after the failed calls.
 */
import { send, transcript, waitForSavedReply } from "../../helpers/page/thread-pane.ts";
import { threadJourney } from "../journey.ts";

threadJourney(
  "the agent opens, lists and closes a tab, and goes on after a wrong one",
  async ({ page, expect }) => {
    const containerId = "main";
    await page.waitForFunction(() => window.__TOVANE_RUNTIME__?.mux.isReady);
    const tab = (input: object) => ({ client: "tab", input });
    const steps = [
      {
        tool: "fs",
        input: { action: "write", containerId, path: "notes.md", content: "Hello" },
        ms: 0,
      },
      tab({ action: "open", type: "file", containerId, filePath: "notes.md" }),
      tab({ action: "screenshot", tabId: "$tabId" }),
      tab({ action: "list" }),
      tab({ action: "close", tabId: "$tabId" }),
      tab({ action: "activate", tabId: "nope" }),
      { text: "Still here." },
    ];
    await send(page, `/play ${JSON.stringify(steps)}`);
    await waitForSavedReply(page, 2);
    await transcript(page).getByText("Still here.", { exact: true }).waitFor();

    const { answers, panes } = await page.evaluate(() => {
      const panes = window.__TOVANE_RUNTIME__?.panes;
      // Message 0 is what was sent, message 1 the reply that holds the tool calls.
      const segments = panes?.chat.tab?.content?.view.messages[1]?.segments ?? [];
      const calls = segments.flatMap((segment) => (segment.type === "tool_call" ? [segment] : []));
      // A failed call gives its error and another its result, so both kinds keep their place in
      // one list.
      return {
        answers: calls.map((call) => String(call.errorText ?? call.result)),
        panes: panes?.listPanes(),
      };
    });
    // The first answer, of the file write, is skipped. A missing answer becomes an empty string,
    // on which JSON.parse throws.
    const [, opened = "", captured, listed = "", closed = "", activated] = answers;
    const { tabId } = JSON.parse(opened);
    // The id is not known beforehand and is compared with itself here; the checks below put it to
    // the test.
    expect(JSON.parse(opened)).toEqual({ ok: true, tabId, type: "file", label: "notes.md" });
    expect(captured).toBe("Tab screenshot is not available on this client.");
    expect(listed).toContain(
      JSON.stringify({ tabId, type: "file", title: "notes.md", isActive: true }),
    );
    // This holds only if "$tabId" in the steps was replaced by the id that the open step returned.
    expect(JSON.parse(closed)).toEqual({ ok: true, closed: [tabId] });
    expect(JSON.stringify(panes)).not.toContain(tabId);
    expect(activated).toBe("Tab nope not found");
  },
);
