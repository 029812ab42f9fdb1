// @vitest-environment happy-dom
import { observable } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { FakeStores } from "../../testing.ts";
import { memoryStorage, testRuntime } from "../../testing.ts";
import { DeveloperMenu } from "./developer-menu.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function openMenu(stores: FakeStores = {}, fetchPrompt = async () => "") {
  const chat = observable({ shownTab: null as { threadId: string } | null });
  const runtime = testRuntime(
    {
      panes: { chat, activePane: chat } as never,
      thread: { fetchSystemPrompt: fetchPrompt },
      ...stores,
    },
    { baseStorage: memoryStorage() },
  );
  const menu = new DeveloperMenu(runtime);
  menu.setOpen(true);
  return { menu, chat, runtime };
}

test("the entry for the prompt says for a while why there is none", async () => {
  const { menu, chat } = openMenu({}, () => Promise.reject(new Error("500")));
  const labels = () => menu.fields.promptLabel;
  menu.run({ type: "open-system-prompt" });
  expect(labels()).toBe("No thread open");
  chat.shownTab = { threadId: "t" };
  menu.run({ type: "open-system-prompt" });
  expect(labels()).toBe("Loading…");
  await vi.advanceTimersByTimeAsync(1400);
  expect(labels()).toBe("Failed");
  await vi.advanceTimersByTimeAsync(100);
  expect(labels()).toBe("System prompt");
});
