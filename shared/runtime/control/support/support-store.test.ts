// @vitest-environment happy-dom
import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { memoryStorage, testRuntime } from "../../testing.ts";
import { SupportMessenger } from "./support-messenger.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function start(storage = memoryStorage()) {
  const session = observable({ user: { id: "anna", email: "a@b.test" } });
  const toast = { custom: vi.fn(), error: vi.fn(), success: vi.fn() };
  const { api, support } = testRuntime({ session, toast }, { storage });
  const post = vi.spyOn(api.rpc, "post");
  post.mockImplementation(async () => Response.json({ conversationId: "c1" }));
  const showMessenger = vi.spyOn(SupportMessenger.prototype, "show").mockResolvedValue(true);
  support.init();
  support.openReport();
  support.setReportBody("Help");
  const form = () => [support.isReportOpen, support.reportBody, support.isSubmitting];
  return { support, session, toast, post, showMessenger, form };
}

test("sends a report once, and opens its conversation afterwards", async () => {
  const { support, post, showMessenger, form, toast } = start();
  await Promise.all([support.submitReport("  "), support.submitReport(), support.submitReport()]);
  expect(post.mock.calls).toEqual([["/support/report", { json: { message: "Help" } }]]);
  expect(form()).toEqual([false, "", false]);
  await vi.advanceTimersByTimeAsync(600);
  expect(showMessenger).toHaveBeenCalledWith("c1");
  expect(toast.success).not.toHaveBeenCalled();

  showMessenger.mockResolvedValue(false);
  await support.submitReport("Help");
  await vi.advanceTimersByTimeAsync(600);
  expect(toast.success).toHaveBeenCalledWith("Report sent");
});

test("keeps the text when the service does not answer", async () => {
  const { support, post, toast, form } = start();
  post.mockRejectedValue(new TypeError("Failed to fetch"));
  await support.submitReport();
  expect(toast.error).toHaveBeenCalledWith("Network error. Check your connection");
  expect(form()).toEqual([true, "Help", false]);
});

test("keeps a report until it is sent, for its user, on a later page too", () => {
  const storage = memoryStorage();
  const { support, session } = start(storage);
  support.closeReport();
  const later = testRuntime({ session }, { storage }).support;
  later.openReport();
  expect(later.reportBody).toBe("Help");
  runInAction(() => {
    session.user = { id: "ben", email: "" };
  });
  support.openReport();
  expect(support.reportBody).toBe("");
});

test("leaves a report alone that was begun while the last one was under way", async () => {
  const { support, form } = start();
  const sending = support.submitReport();
  support.closeReport();
  support.openReport();
  support.setReportBody("Another");
  await sending;
  expect(form()).toEqual([true, "Another", false]);
});

test("adds a thread's line once to what was written", () => {
  const { support } = start();
  support.closeReport();
  support.prefillThreadReport("t1", "Lunch");
  support.prefillThreadReport("t1", "Lunch");
  support.openReport();
  expect(support.reportBody).toMatch(
    /^Help\nI want to complain about this thread \[Lunch\]\([^)]+\)$/,
  );
});

test("opens the form where there is no messenger", async () => {
  const { support, showMessenger } = start();
  support.closeReport();
  await support.openChat();
  expect(support.isReportOpen).toBe(false);
  showMessenger.mockResolvedValue(false);
  await support.openChat();
  expect(support.isReportOpen).toBe(true);
});

test("leaves the keyboard with who has gone on to write elsewhere, and only offers the form", async () => {
  const { support, showMessenger, toast } = start();
  const takeKeyboard = vi.spyOn(SupportMessenger.prototype, "takeKeyboard");
  support.closeReport();
  await support.openChat();
  expect(takeKeyboard).toHaveBeenCalledOnce();
  let isShown = true;
  showMessenger.mockImplementation(async () => {
    document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "a" }));
    return isShown;
  });
  await support.openChat();
  expect(takeKeyboard).toHaveBeenCalledOnce();
  isShown = false;
  await support.openChat();
  expect(support.isReportOpen).toBe(false);
  toast.custom.mock.calls[0]?.[0].actions[0].onClick();
  expect(support.isReportOpen).toBe(true);
});

test("hands neither draft nor messenger to the next user", async () => {
  const { support, session, form } = start();
  const closeMessenger = vi.spyOn(SupportMessenger.prototype, "close");
  await support.openChat();
  runInAction(() => {
    session.user = { id: "ben", email: "" };
  });
  expect(form()).toEqual([false, "", false]);
  expect(closeMessenger).toHaveBeenCalled();
});
