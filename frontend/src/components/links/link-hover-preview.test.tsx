// @vitest-environment happy-dom
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { linkChipViewFor } from "#shared/runtime/conversation/links/link-chip-view.ts";
import { runtime } from "../../runtime.ts";
import { PageServicesContext } from "../page-services.ts";
import { LinkHoverPreview } from "./link-hover-preview.tsx";

test("a card comes to a link under the pointer, and none once the link was pressed", async () => {
  const url = "https://trips.example/plan";
  const container = document.body.appendChild(document.createElement("div"));
  const root = createRoot(container);
  // Runs after a failed expectation too, so the card doesn't stay in the document.
  onTestFinished(() => {
    root.unmount();
    container.remove();
  });
  // Draws at once, so the link exists before the first event is sent.
  flushSync(() =>
    root.render(
      <PageServicesContext value={runtime}>
        <LinkHoverPreview url={url} preview={linkChipViewFor(url, "Trip")}>
          <a href={url}>Go</a>
        </LinkHoverPreview>
      </PageServicesContext>,
    ),
  );
  // The events must bubble to reach React's listener at the root, which derives entering and
  // leaving from "pointerover" and "pointerout".
  const fire = (type: string) =>
    container.querySelector("a")?.dispatchEvent(new PointerEvent(type, { bubbles: true }));
  // The link's own text is "Go", so the host name can only come from the card.
  const card = () => document.body.textContent?.includes("trips.example");

  fire("pointerover");
  // The long limit leaves room for the opening delay and for loading the card's module.
  await vi.waitFor(() => expect(card()).toBe(true), 10_000);
  fire("pointerdown");
  await vi.waitFor(() => expect(card()).toBe(false));

  fire("pointerout");
  fire("pointerover");
  fire("pointerdown");
  // Longer than the opening delay of 220 milliseconds, so a timer that outlived the press would
  // have shown the card by now.
  await new Promise((done) => setTimeout(done, 300));
  expect(card()).toBe(false);
});
