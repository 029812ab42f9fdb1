// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { startBrowser } from "../testing.ts";

test.each([
  { next: "p", isShown: true, isLed: true },
  { next: "p", isShown: false, isLed: true },
  { next: "input", isShown: true, isLed: true },
  { next: "input", isShown: false, isLed: true },
  { next: "textarea", isShown: true, isLed: false },
  { next: "textarea", isShown: false, isLed: false },
])("an address field leaves the focus to $next while its page comes", async (row) => {
  document.body.innerHTML = "<input><p tabindex='-1' data-page-place></p><textarea></textarea>";
  const { browser, calls, pageTab } = startBrowser();
  await browser.openUrl({ url: "https://a.test/" });
  const { browserTabId, page } = pageTab(0);
  await vi.waitFor(() => expect(page.isLive).toBe(true));
  document.querySelector("input")?.focus();
  const view = browser.ensureBrowserTab(browserTabId);
  view.setVisible(row.isShown);
  const focusing = view.focus(() => {});
  document.querySelector<HTMLElement>(row.next)?.focus();
  await focusing;
  view.setVisible(true);
  expect(calls.includes("lifecycle.focus")).toBe(row.isLed);
});
