/*
 * Keeps the mode, draft and conversation of the assistant's window, and changes them on actions
 * from the window, on push-to-talk events and as the agent's turn moves on. Reactions set up in
 * the constructor tie these fields to the thread, the recorder and session storage, so many
 * methods only set a field and the consequences follow there. The mode decides what is shown, and
 * "idle" means closed. Listening can end by sending, dismissing or dropping, and each way settles
 * the mode on its own terms.
 */
import { action, computed, observable, reaction } from "mobx";
import {
  AMBIENT_LEVEL_BARS,
  type AmbientAction,
  type AmbientBridge,
  type AmbientMode,
  type AmbientSnapshot,
} from "../../../../types/ambient.ts";
import { isAtWork } from "../../../../types/chat.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { safeSessionStorage } from "../../../ground/storage/page-storage.ts";
import { isFilePath } from "../../links/link-chip-view.ts";
import { openNamedFile } from "../../links/open-named-file.ts";
import { DEFAULT_NEGATIVE_ELEMENT_ID } from "../../thread/operations/required-action.ts";
import { threadTabConfig } from "../../thread/tab/thread-tab-config.ts";
import type { Thread } from "../../thread/thread.ts";
import { AmbientStore, ownerId } from "../ambient-store.ts";
import {
  forgetAskThread,
  keepAskThread,
  keptAskThread,
  openThreadInBackground,
} from "../ask-thread.ts";
import { buildAmbientShelf, buildAmbientSnapshot } from "./ambient-snapshot.ts";
import { linkAmbientWindow } from "./link-ambient-window.ts";
import { type PushToTalkEvent, reducePushToTalk, releasedState } from "./push-to-talk.ts";

/** The voice assistant with a window of its own: what that shows, and what the user does there. */
export class AmbientOverlayStore extends AmbientStore {
  @observable accessor composerDraft = "";
  /** Listens on without a key being held. */
  @observable accessor latched = false;
  /** The conversation in the window, to which requests go. */
  @observable accessor threadId: string | null = null;

  /** The agent has begun with the last request. */
  private workStarted = false;
  /** The page before this one was open, and may have followed a request. */
  private isResumed = false;
  /** On their way to the conversation. */
  private submissions = 0;
  /**
   * Where dropRecording returns to.
   */
  private modeBeforeListening: AmbientMode = "idle";
  /**
   * What reducePushToTalk returned last. It is replaced whole on each event.
   */
  private voiceKey = releasedState;
  private voiceKeyTimer?: ReturnType<typeof setTimeout>;

  constructor(runtime: AppRuntime, bridge: AmbientBridge) {
    super(runtime);
    // Comes before the reactions: the one on the turn runs at once and has to find the mode and
    // isResumed already restored.
    this.takeUpText();
    // The reaction that keeps the thread awake joins its inputs into a string, which compares by
    // value. A fresh array would count as a change at each recomputation.
    this.disposers.add(
      reaction(
        () => (this.mode === "idle" ? null : this.composerDraft),
        (text) => {
          // A missing entry tells the next page that the window was closed, while an empty one has
          // it opened again.
          if (text === null) safeSessionStorage.remove(this.textKey);
          else safeSessionStorage.set(this.textKey, text);
        },
      ),
      reaction(
        () => runtime.panes.openScope,
        action(() => {
          this.threadId = keptAskThread(runtime);
        }),
        { fireImmediately: true },
      ),
      reaction(
        () => [this.mode !== "idle", this.threadId, !this.thread, this.thread?.isActiveTab].join(),
        () => this.keepThreadAwake(),
        { fireImmediately: true },
      ),
      reaction(
        () => this.turnState,
        (state) => this.followTurn(state),
        { fireImmediately: true },
      ),
      reaction(
        () => runtime.audio.isTranscribingFor(ownerId),
        () => this.endListening(),
      ),
      linkAmbientWindow(runtime, this, bridge),
    );
  }

  /**
   * A timeout still pending would otherwise reach handleVoiceKey after the store has closed.
   */
  override close() {
    clearTimeout(this.voiceKeyTimer);
    super.close();
  }

  /**
   * Also null while an id is set whose tab is not open yet. keepThreadAwake opens that tab, and
   * this is then computed again.
   */
  @computed get thread(): Thread | null {
    const { threadId } = this;
    return (threadId && this.runtime.thread.findThreadTab(threadId)?.content) || null;
  }

  /** Put together anew whenever it is asked for. */
  get snapshot(): AmbientSnapshot {
    const { mode, composerDraft, latched, thread, threadId, runtime } = this;
    const { audio } = runtime;
    return buildAmbientSnapshot({
      mode,
      composerDraft,
      latched,
      thread,
      recording: this.isOwnDictation && audio.isRecording,
      transcribing: audio.isTranscribingFor(ownerId),
      voiceError: this.voiceError,
      shelf: buildAmbientShelf(runtime.thread.list.threads, threadId),
    });
  }

  toggleText() {
    if (this.mode === "idle") this.enterText();
    else this.dismiss();
  }

  @action enterText() {
    this.mode = "text";
  }

  @action override enterListen() {
    // A second call while already listening must not store "listen" here, or dropRecording would
    // return to the very mode it is to leave.
    if (this.mode !== "listen") this.modeBeforeListening = this.mode;
    super.enterListen();
    // One zero for each bar, so the window has a full, flat row before the first sound is
    // measured.
    if (this.isOwnDictation) this.runtime.audio.setLevels(Array(AMBIENT_LEVEL_BARS).fill(0));
  }

  /** The window shows that a text is awaited, or that nothing was heard. */
  @action override finishListen() {
    // Taken before the parent's finishListen runs, as the choice below depends on how things stood
    // until then.
    const { mode, isOwnDictation } = this;
    this.releaseVoiceKey();
    super.finishListen();
    const isAwaited = this.runtime.audio.isTranscribingFor(ownerId);
    const isUnheard = isOwnDictation && this.voiceError !== null;
    // From "listen", a pending transcription or an error of our own keeps "listen", and otherwise
    // the composer appears. Called during "work" with neither of these, it leaves "work" as it is.
    this.mode = isAwaited || isUnheard ? "listen" : mode === "listen" ? "text" : mode;
  }

  @action override dismiss() {
    this.releaseVoiceKey();
    this.composerDraft = "";
    // The window shows that its text is awaited.
    if (this.mode === "listen" && this.runtime.audio.isTranscribingFor(ownerId)) {
      this.lastCall.isGivenUp = true;
    }
    super.dismiss();
  }

  /**
   * A count and not a flag, since submissions may overlap: when the first of two returns, 1 is
   * left and endListening still keeps the window waiting.
   */
  override async submit(text: string) {
    this.submissions++;
    await super.submit(text);
    this.submissions--;
    this.endListening();
  }

  @action setComposerDraft(text: string) {
    this.composerDraft = text;
  }

  /** The next request begins another conversation. */
  @action newThread() {
    // The kept id has to go too, because the reaction on the open scope reads it and would bring
    // the old conversation back.
    forgetAskThread(this.runtime);
    this.threadId = null;
    this.composerDraft = "";
    this.mode = "text";
  }

  /**
   * The mode comes from the list entry, as the thread's own tab may not be open yet. For a thread
   * at work workStarted is true, so that followTurn accepts its next rest as the end.
   */
  @action selectThread(threadId: string) {
    keepAskThread(this.runtime, threadId);
    this.threadId = threadId;
    const item = this.runtime.thread.list.itemOf(threadId);
    const isWorking = isAtWork(item?.status);
    this.workStarted = isWorking;
    this.mode = item?.status === "awaiting_action" ? "confirm" : isWorking ? "work" : "text";
  }

  @action openThreadInApp(threadId: string) {
    keepAskThread(this.runtime, threadId);
    this.threadId = threadId;
    const config = threadTabConfig(threadId, this.runtime.thread.list.itemOf(threadId)?.title);
    this.runtime.panes.navigation.openResource({ target: "chat", config });
    this.makeRoom();
  }

  /** A path alone names a file with which the agent has worked. */
  private openLink(url: string) {
    const { runtime, thread } = this;
    // Without a thread there are no files to look in, so a path is then treated like any other
    // address.
    if (thread && isFilePath(url)) void openNamedFile(thread, url, {});
    else void runtime.panes.navigation.smartOpenUrl(url);
    // Does not wait for the opening above, which runs on by itself.
    this.makeRoom();
  }

  /** The column would cover what has just been opened below it. */
  @action private makeRoom() {
    if (this.mode !== "listen" && !this.composerDraft) this.mode = "idle";
  }

  async handleAction(action: AmbientAction): Promise<void> {
    const { thread } = this;
    switch (action.type) {
      case "submit":
        return this.submit(action.text);
      case "cancel":
        return void thread?.stream.cancel();
      case "approve":
      case "deny": {
        // A denial without an id falls back to the default negative answer. An approval without
        // one gives "" and ends below, so consent has to name its button.
        const elementId =
          action.elementId || (action.type === "deny" ? DEFAULT_NEGATIVE_ELEMENT_ID : "");
        if (!elementId) return;
        return thread?.operations.respondToRequiredAction(elementId, undefined, action.toolCallId);
      }
      case "composerDraft":
        return this.setComposerDraft(action.text);
      case "selectThread":
        return this.selectThread(action.threadId);
      case "openThread":
        return this.openThreadInApp(action.threadId);
      case "openLink":
        return this.openLink(action.url);
      case "dismiss":
      case "enterText":
      case "enterListen":
      case "finishListen":
      case "newThread":
        // These action types are also the names of methods here, so renaming one means renaming
        // the other.
        return this[action.type]();
    }
  }

  /** For the key that speaks in any program. */
  handleVoiceKey(event: PushToTalkEvent) {
    // Each event first stops the running timer. A second press therefore cancels the timeout of
    // the first tap, and a timeout arrives only when no further event came in between.
    const { state, intent, armTimeout } = reducePushToTalk(this.voiceKey, event, Date.now());
    clearTimeout(this.voiceKeyTimer);
    // Stored before the intent is carried out, because finishListen and dismiss reset it to the
    // released state.
    this.voiceKey = state;
    if (intent === "startListen") this.enterListen();
    if (intent === "latch") this.setLatched(true);
    // Nobody has spoken who has only touched the key.
    const isTouch = event === "timeout" && !this.runtime.audio.isRecording;
    if (intent === "send" && !isTouch) this.finishListen();
    if (intent === "cancel") this.dismiss();
    // A tap from 0 to 100 ms times out at 450. If the recorder is running by then, the recording
    // is sent; if not, it is dropped here and the earlier mode returns.
    if (intent === "drop" || isTouch) this.dropRecording();
    if (armTimeout === undefined) return;
    this.voiceKeyTimer = setTimeout(() => this.handleVoiceKey("timeout"), armTimeout);
  }

  @action protected override noteRequest(thread: Thread) {
    this.threadId = thread.threadId;
    this.composerDraft = "";
    // Until the agent begins, the turn still counts as resting. With false here followTurn ignores
    // that rest and does not fall back to the composer.
    this.workStarted = false;
    this.mode = "work";
  }

  @action private dropRecording() {
    if (this.isOwnDictation) this.runtime.audio.cancel();
    if (this.mode !== "listen") return;
    this.mode = this.modeBeforeListening;
    // followTurn ignores changes while the mode is "listen", so it has to catch up. If "work" was
    // left and the turn has ended since, this leads on to "text".
    this.followTurn(this.turnState);
  }

  @action private setLatched(latched: boolean) {
    this.latched = latched;
  }

  /** The page before this one may have crashed while the user typed. */
  @action private takeUpText() {
    const text = safeSessionStorage.get(this.textKey);
    if (text === null) return;
    this.mode = "text";
    this.composerDraft = text;
    // An empty draft may mean that a request had just gone out, so followTurn may then switch to
    // "work". With a draft, the composer has to stay.
    this.isResumed = !text;
  }

  /** There is a text, though an empty one, while the window is open. */
  private get textKey(): string {
    return `ambient.text.${this.runtime.panes.openScope}`;
  }

  private get voiceError(): string | null {
    const { activeOwnerId, error } = this.runtime.audio;
    return activeOwnerId === ownerId ? error : null;
  }

  /** Nothing was said, or it could not be sent. */
  @action private endListening() {
    const isAwaited = this.runtime.audio.isTranscribingFor(ownerId) || this.submissions > 0;
    // An error of our own keeps "listen", as the snapshot shows errors in no other mode.
    if (this.mode !== "listen" || isAwaited || this.isOwnDictation || this.voiceError) return;
    this.mode = "text";
  }

  /**
   * Needed when listening ends from the window and not by the key. The reducer would otherwise
   * still be latched, and the next press would send instead of starting anew.
   */
  private releaseVoiceKey() {
    clearTimeout(this.voiceKeyTimer);
    this.voiceKey = releasedState;
    this.latched = false;
  }

  /**
   * A pending question outranks a stream that is still open. Without a thread, both parts are
   * undefined and the result is "rests".
   */
  private get turnState(): "asks" | "works" | "rests" {
    const { operations, stream } = this.thread ?? {};
    if (operations?.pendingRequiredActionTool) return "asks";
    const phase = stream?.session.connection;
    return phase === "streaming" || phase === "connecting" ? "works" : "rests";
  }

  @action private followTurn(state: AmbientOverlayStore["turnState"]) {
    if (this.isResumed && state !== "rests") {
      this.isResumed = false;
      if (this.mode === "text" && !this.composerDraft) this.mode = "work";
    }
    if (this.mode !== "work" && this.mode !== "confirm") return;
    // The gap between a request and the agent's start, not the end of a turn.
    if (state === "rests" && !this.workStarted) return;
    // After a request, "works" sets this to true, "asks" leaves it so and shows "confirm", and the
    // following "rests" clears it and leads to "text".
    this.workStarted = state !== "rests";
    this.mode = state === "asks" ? "confirm" : state === "works" ? "work" : "text";
  }

  /** A conversation rests while its tab is in the background, but not while this window shows it. */
  private keepThreadAwake() {
    const { mode, runtime, thread, threadId } = this;
    const isShown = mode !== "idle";
    // The thread of the active tab is left alone, since the app itself is showing it.
    if (thread && !thread.isActiveTab) {
      if (isShown) thread.resume();
      else thread.suspend();
    }
    // Once the tab is there, the reaction that calls this runs again and resumes the thread.
    if (isShown && threadId && !thread)
      void openThreadInBackground(runtime, threadId).catch(() => {});
  }
}
