import { expect, onTestFinished, test, vi } from "vitest";
import { startPages } from "../../../../../tests/helpers/thread-device.ts";
import type {
  AmbientAction,
  AmbientBridge,
  AmbientLivePatch,
  AmbientSnapshot,
} from "../../../../types/ambient.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { safeSessionStorage } from "../../../ground/storage/page-storage.ts";
import { memoryStorage } from "../../../testing.ts";
import { MicrophoneAudioStore } from "../../dictation/microphone-audio-store.ts";
import { fakeMicrophone } from "../../dictation/testing.ts";
import { keepAskThread } from "../ask-thread.ts";
import { AmbientOverlayStore } from "./ambient-overlay-store.ts";

/** A page whose assistant has a window, and what that is told. */
async function startPage() {
  const pages = await startPages();
  const runtime = await pages.openPage((runtime) => {
    runtime.scheduleFrame = () => {};
    const audio = new MicrophoneAudioStore(runtime, async () => fakeMicrophone());
    Object.assign(runtime, { audio });
  });
  const snapshots: AmbientSnapshot[] = [];
  const patches: AmbientLivePatch[] = [];
  const acts: ((action: AmbientAction) => void)[] = [];
  const bridge: AmbientBridge = {
    pushSnapshot: (snapshot) => void snapshots.push(structuredClone(snapshot)),
    pushLive: (patch) => void patches.push(structuredClone(patch)),
    onAction: (act) => {
      acts.push(act);
      return () => {};
    },
  };
  const assistant = new AmbientOverlayStore(runtime, bridge);
  onTestFinished(() => assistant.close());
  const told = (isWanted: (snapshot: AmbientSnapshot) => unknown) =>
    pages.workUntil(() => {
      const last = snapshots.at(-1);
      return last && isWanted(last);
    });
  return {
    ...pages,
    assistant,
    bridge,
    patches,
    runtime,
    snapshots,
    told,
    act: acts[0] ?? (() => {}),
  };
}

test("the window follows a request through a question to its answer", async () => {
  const { act, assistant, snapshots, told } = await startPage();
  expect(snapshots[0]).toMatchObject({ mode: "idle", display: null, threadTitle: "" });
  act({ type: "enterText" });
  act({ type: "composerDraft", text: "do it" });
  await told(({ composerDraft }) => composerDraft === "do it");
  act({ type: "submit", text: "do it [mock:approval]" });
  await told(({ approval }) => approval?.primaryId);
  const { approval, composerDraft, display } = assistant.snapshot;
  expect([composerDraft, display?.messages.length]).toEqual(["", 2]);
  act({
    type: "approve",
    elementId: approval?.primaryId ?? "",
    toolCallId: approval?.toolCallId ?? "",
  });
  await told(({ mode, showStop }) => mode === "text" && !showStop);
  // Long enough to be seen at work.
  act({ type: "submit", text: "[mock:text-only,15000]" });
  await told(({ mode, showStop }) => mode === "work" && showStop);
  await told(({ mode, showStop }) => mode === "text" && !showStop);
  act({ type: "dismiss" });
  await told(({ mode, display }) => mode === "idle" && !display);
});

test("what was typed or asked outlasts its page, until the window is closed", async () => {
  const before = { ...safeSessionStorage };
  Object.assign(safeSessionStorage, memoryStorage());
  onTestFinished(() => void Object.assign(safeSessionStorage, before));
  const { assistant, runtime, bridge, told, openPage, workUntil } = await startPage();
  const openAssistant = (page: AppRuntime) => {
    const next = new AmbientOverlayStore(page, bridge);
    onTestFinished(() => next.close());
    return next;
  };
  void assistant.submit("[mock:text-only,60000]");
  await told(({ showStop }) => showStop);
  const page = await openPage((page) => {
    page.scheduleFrame = () => {};
  });
  keepAskThread(page, assistant.threadId ?? "");
  const follower = openAssistant(page);
  await workUntil(() => follower.mode === "work" && follower.snapshot.showStop);
  await follower.handleAction({ type: "cancel" });
  await workUntil(() => follower.mode === "text" && assistant.mode === "text");
  follower.close();

  assistant.enterText();
  assistant.setComposerDraft("half a requ");
  const next = openAssistant(runtime);
  expect(next.snapshot).toMatchObject({ mode: "text", composerDraft: "half a requ" });
  next.dismiss();
  expect(safeSessionStorage.keys()).toEqual([]);
});

test("makes room for what it opens in the program, unless somebody is writing", async () => {
  const { act, assistant, runtime } = await startPage();
  const open = vi.spyOn(runtime.panes.navigation, "smartOpenUrl").mockResolvedValue({} as never);
  assistant.enterText();
  assistant.setComposerDraft("half a requ");
  act({ type: "openLink", url: "https://one.example/" });
  expect(assistant.snapshot).toMatchObject({ mode: "text", composerDraft: "half a requ" });
  assistant.setComposerDraft("");
  act({ type: "openLink", url: "https://one.example/" });
  expect([assistant.mode, open.mock.calls.length]).toEqual(["idle", 2]);
});

test("another key or Escape takes back what was said, and the first leaves what was typed", async () => {
  const { assistant, runtime, workUntil } = await startPage();
  const { audio } = runtime;
  const submit = vi.spyOn(assistant, "submit");
  const speak = async () => {
    assistant.handleVoiceKey("down");
    await workUntil(() => audio.isRecording);
  };
  assistant.enterText();
  assistant.setComposerDraft("typed");
  await speak();
  assistant.handleVoiceKey("other");
  assistant.handleVoiceKey("up");
  expect(assistant.snapshot).toMatchObject({ mode: "text", composerDraft: "typed" });
  expect([audio.isRecordingSessionVisible, audio.isTranscribing]).toEqual([false, false]);

  for (const isGivenUp of [true, false]) {
    await speak();
    assistant.finishListen();
    await workUntil(() => audio.isTranscribing);
    expect(assistant.snapshot).toMatchObject({ mode: "listen", transcribing: true });
    if (isGivenUp) assistant.dismiss();
    await workUntil(() => !audio.isTranscribing);
  }
  expect(submit.mock.calls).toEqual([["dictation 2"]]);

  // The microphone has not been open yet.
  assistant.enterListen();
  expect(assistant.snapshot).toMatchObject({ mode: "listen", recording: false });
  assistant.finishListen();
  expect(assistant.snapshot).toMatchObject({ mode: "listen", voiceError: expect.any(String) });
  assistant.finishListen();
  expect(assistant.mode).toBe("text");
});
