// @vitest-environment happy-dom
import { runInAction } from "mobx";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { AmbientPage } from "../ambient-page.ts";
import { LiveColumn } from "./live-column.tsx";

test("whoever presses twice allows one question, and not the next one unread", () => {
  vi.useFakeTimers();
  const page = new AmbientPage();
  // The client is cut off, so the answered question stays up and could be pressed again.
  const sent = vi.spyOn(page, "send").mockReturnValue();
  const container = document.createElement("div");
  const root = createRoot(container);
  onTestFinished(() => {
    flushSync(() => root.unmount());
    page.close();
    vi.useRealTimers();
  });
  const ask = (toolCallId: string) => {
    const approval = {
      title: "Run?",
      subtitle: "",
      toolCallId,
      primaryId: "yes",
      secondaryId: "no",
    };
    runInAction(() => {
      // The state is observed by reference: it has to be replaced, as a change inside it would go
      // unnoticed.
      page.state = { ...page.state, approval };
    });
    flushSync(() => root.render(<LiveColumn page={page} />));
  };
  // The second button is Allow, since primaryId is set.
  const allow = () => container.querySelectorAll("button")[1]?.click();
  // Each question is pressed at once and again a second later, and one of the two may count.
  for (const id of ["first", "second"]) {
    ask(id);
    allow();
    flushSync(() => vi.advanceTimersByTime(1000));
    allow();
  }
  expect(sent.mock.calls).toMatchObject([[{ toolCallId: "first" }], [{ toolCallId: "second" }]]);
});
