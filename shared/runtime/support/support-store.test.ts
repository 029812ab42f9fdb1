/*
 * Checks the report form and the messenger of the support store through what a user sees: the open
 * form, its text and the toasts. Each test begins with start, which leaves a form open with "Help"
 * in it. The service and the messenger are mocks, and fake timers stand in for the delay between
 * them.
 */
import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testRuntime } from "../testing.ts";

beforeEach(() => {
  vi.useFakeTimers();
  // Without a token the store warns on the console, which would clutter the output of the tests
  // that have none.
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * An empty token makes the store give up on the messenger; any other text lets it boot.
 */
function start(token = "") {
  const session = observable({ user: { id: "anna", email: "a@b.test" } });
  const toast = { error: vi.fn(), success: vi.fn() };
  const { api, support } = testRuntime({ session, toast });
  const post = vi.spyOn(api.rpc, "post");
  post.mockImplementation(async () => Response.json({ conversationId: "c1" }));
  vi.spyOn(api.rpc, "get").mockImplementation(async () => Response.json({ token }));
  const intercom = { boot: vi.fn(), shutdown: vi.fn(), show: vi.fn(), showConversation: vi.fn() };
  // The store does not even ask for a token while it has its no-op messenger.
  support.intercom = intercom;
  support.init();
  support.openReport();
  support.setReportBody("Help");
  const form = () => [support.isReportOpen, support.reportBody, support.isSubmitting];
  return { support, session, toast, post, intercom, form };
}

test("sends a report once, and opens its conversation afterwards", async () => {
  const { support, post, intercom, form, toast } = start("jwt");
  // The blank message is turned down first. The second call marks the store as submitting before
  // it waits, so the third returns without a request.
  await Promise.all([support.submitReport("  "), support.submitReport(), support.submitReport()]);
  expect(post.mock.calls).toEqual([["/support/report", { json: { message: "Help" } }]]);
  expect(form()).toEqual([false, "", false]);
  await vi.advanceTimersByTimeAsync(600);
  expect(intercom.showConversation).toHaveBeenCalledWith("c1");
  expect(toast.success).not.toHaveBeenCalled();
});

test("keeps the text when the service does not answer", async () => {
  const { support, post, toast, form } = start();
  post.mockRejectedValue(new TypeError("Failed to fetch"));
  await support.submitReport();
  expect(toast.error).toHaveBeenCalledWith("Network error. Check your connection");
  expect(form()).toEqual([true, "Help", false]);
});

// The answer belongs to "Help", while the draft now says "Another", so neither the text nor the
// open form may be cleared.
test("leaves a report alone that was begun while the last one was under way", async () => {
  const { support, form } = start();
  const sending = support.submitReport();
  support.closeReport();
  support.openReport();
  support.setReportBody("Another");
  await sending;
  expect(form()).toEqual([true, "Another", false]);
});

test("hands neither draft nor messenger to the next user", async () => {
  const { support, session, intercom, form } = start("jwt");
  await support.openChat();
  await support.openChat();
  runInAction(() => {
    session.user = { id: "ben", email: "" };
  });
  expect(form()).toEqual([false, "", false]);
  expect(intercom.shutdown).toHaveBeenCalled();
  await support.openChat();
  // Opening the chat twice boots the messenger once for Anna; the change of user makes the next
  // chat boot it again.
  expect(intercom.boot.mock.calls.map(([{ userId }]) => userId)).toEqual(["anna", "ben"]);
});
