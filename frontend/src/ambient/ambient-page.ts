import { action, observableRef, reaction } from "mobx";
import { flushSync } from "react-dom";
import { keepEqualParts } from "#shared/json.ts";
import {
  ambientShowsColumn,
  ambientShowsComposer,
  NEUTRAL_AMBIENT_BADGE,
} from "#shared/runtime/conversation/ambient/overlay/ambient-snapshot.ts";
import { ThreadDisplay } from "#shared/runtime/conversation/thread/display/thread-display.ts";
import { Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import type {
  AmbientAction,
  AmbientDisplay,
  AmbientMode,
  AmbientSnapshot,
} from "#shared/types/ambient.ts";
import type { AmbientPageBridge } from "#shared/types/ambient-page.ts";
import { earconForTransition, playEarcon } from "./earcons.ts";

const idle: AmbientSnapshot = {
  mode: "idle",
  latched: false,
  recording: false,
  transcribing: false,
  voiceError: null,
  showColumn: false,
  showComposer: false,
  showStop: false,
  composerDraft: "",
  display: null,
  liveLine: null,
  liveKey: null,
  approval: null,
  shelf: [],
  threadTitle: "",
  attentionCount: 0,
  triggerBadge: NEUTRAL_AMBIENT_BADGE,
};

const emptyDisplay: AmbientDisplay = {
  messages: [],
  tree: {
    isStreamingTail: false,
    streamingAssistantMessageId: null,
    durationMs: null,
    expandedKeys: [],
    expansion: {},
    hasMoreAbove: false,
    emptyAssistantStatus: null,
  },
  badges: {},
  bodies: {},
};

/** The client is right in the end. */
const longestAnswerMs = 10_000;

/** What the assistant's window shows. The client decides; this page only goes ahead where the user would wait. */
export class AmbientPage {
  @observableRef accessor state = idle;
  /** Apart from the rest, so that a voice draws nothing but its meter. */
  @observableRef accessor levels: readonly number[] = [];
  readonly display = new ThreadDisplay();

  /** The state that the page has left ahead of the client. */
  private left: { mode: AmbientMode; timer: number } | null = null;
  private newest = idle;
  private field: HTMLElement | null = null;
  /** At first the page before this one may have had the keyboard. */
  private isTyping = true;
  private readonly disposers = new Disposers();

  constructor(private readonly bridge?: AmbientPageBridge) {
    this.disposers.add(
      this.display.setupMessageViewsReaction(),
      bridge?.onSnapshot((snapshot) => this.take(snapshot)),
      bridge?.onLive(({ levels }) => this.setLevels(levels)),
      reaction(
        () => ({ mode: this.state.mode, recording: this.state.recording }),
        (now, before) => {
          const tone = earconForTransition(before, now);
          if (tone) playEarcon(tone);
        },
      ),
      () => clearTimeout(this.left?.timer),
    );
  }

  /** Once its views are there: what is typed comes as soon as the key is answered. */
  followHotkeys() {
    this.disposers.add(this.bridge?.onHotkey((kind) => kind === "toggleText" && this.toggleText()));
  }

  close() {
    this.disposers.dispose();
  }

  send(action: AmbientAction) {
    this.bridge?.action(action);
  }

  toggleText() {
    if (this.state.mode === "idle") this.enterText();
    else this.dismiss();
  }

  /** Its field is there when the shell hears of it, which lets through what is typed. */
  enterText(type: "enterText" | "newThread" = "enterText") {
    const mode = "text";
    const showColumn = ambientShowsColumn(mode);
    const before = type === "newThread" ? this.idle : this.state;
    this.isTyping = true;
    this.goAhead({ ...before, mode, showColumn, showComposer: ambientShowsComposer(mode) });
    this.field?.focus();
    this.send({ type });
  }

  /** A text box that comes by itself has no cursor: what is typed goes to another program. */
  readonly setField = (field: HTMLElement | null) => {
    this.field = field;
    if (this.isTyping) field?.focus();
  };

  dismiss() {
    this.goAhead(this.idle);
    this.send({ type: "dismiss" });
  }

  private get idle(): AmbientSnapshot {
    const { shelf, attentionCount, triggerBadge } = this.state;
    return { ...idle, shelf, attentionCount, triggerBadge };
  }

  private take(snapshot: AmbientSnapshot) {
    this.newest = snapshot;
    // It was sent before the client has heard of it.
    if (this.left?.mode === snapshot.mode) return;
    this.show(snapshot);
  }

  private goAhead(state: AmbientSnapshot) {
    const { mode } = this.state;
    flushSync(() => this.show(state));
    this.left = { mode, timer: window.setTimeout(() => this.show(this.newest), longestAnswerMs) };
  }

  @action private show(snapshot: AmbientSnapshot) {
    clearTimeout(this.left?.timer);
    this.left = null;
    this.state = keepEqualParts(this.state, snapshot);
    if (!snapshot.showComposer) this.isTyping = false;
    if (snapshot.mode !== "listen") this.levels = [];
    this.display.loadSnapshot(this.state.display ?? emptyDisplay);
  }

  @action private setLevels(levels: readonly number[]) {
    this.levels = levels;
  }
}
