import { PluginKey } from "@tiptap/pm/state";
import { exitSuggestion, type SuggestionOptions, type SuggestionProps } from "@tiptap/suggestion";
import { action, observableRef } from "mobx";
import type { MentionRow } from "#shared/runtime/conversation/mentions/mention-rows.ts";
// The store asks for it at the first "@"; here it arrives with the editor, and works offline.
import "#shared/runtime/conversation/mentions/mention-search.ts";
import { runtime } from "../../runtime.ts";
import { insertMentionAt } from "../extensions/mention-node.ts";
import type { RichTextInputProps } from "../field.ts";
import { MentionList, type MentionPicker } from "./mention-list.ts";
import { findTypedMention } from "./typed-mention.ts";

/** Beyond this, what follows an "@" is the rest of a sentence and no name. */
const maxQueryLength = 100;
/** A key that waited longer for its search would act out of the blue. */
const heldKeyMs = 1000;

const pluginKey = new PluginKey("mentionSuggestion");

type Owner = Pick<
  RichTextInputProps,
  "mentionActions" | "mentionSearch" | "mentionReset" | "onEscape"
>;

/** The "@" that is being typed in one editor: searches for it, and turns keys into a choice. */
export class MentionPopup {
  /** Null while the caret is not behind an "@". */
  @observableRef accessor suggestion: SuggestionProps | null = null;

  /** A button has written the "@", not the user. */
  isOffered = false;

  private readonly list = new MentionList((query) => this.props().mentionSearch?.(query));
  /** The rows that show, if any, are those of an earlier query. */
  private isSearching = false;
  /** An Enter or Tab that came before the rows which it is meant for. */
  private heldKey: { event: KeyboardEvent; until: number } | null = null;
  private generation = 0;

  constructor(private readonly props: () => Owner) {}

  get picker(): MentionPicker {
    return this.props().mentionSearch ? this.list : runtime.mentions;
  }

  get rows(): readonly MentionRow[] {
    return this.suggestion ? this.picker.rows : [];
  }

  suggestionOptions(): Omit<SuggestionOptions, "editor"> {
    return {
      pluginKey,
      findSuggestionMatch: findTypedMention,
      // Behind a blank too, one that was dismissed stays so.
      allowSpaces: true,
      shouldShow: ({ editor, query }) => query.length <= maxQueryLength && editor.view.hasFocus(),
      render: () => ({
        onUpdate: (suggestion) => this.follow(suggestion),
        onExit: () => this.end(),
        onKeyDown: ({ event }) => this.onKeyDown(event),
      }),
    };
  }

  choose(row: MentionRow) {
    if (!this.suggestion) return;
    const { editor, range } = this.suggestion;
    if (row.kind === "candidate") {
      insertMentionAt(editor.view, range, row.candidate);
      return;
    }
    const { mentionActions } = this.props();
    if (row.kind === "action") editor.commands.deleteRange(range);
    if (row.kind === "action" && mentionActions) mentionActions[row.action.id]?.();
    else this.picker.selectRow?.(row);
  }

  /** Leaves what the user has typed as text. */
  close() {
    if (!this.suggestion) return;
    const { editor, query, range } = this.suggestion;
    if (this.isOffered && query === "") editor.commands.deleteRange(range);
    else exitSuggestion(editor.view, pluginKey);
  }

  @action private follow(suggestion: SuggestionProps) {
    const isNewQuery = suggestion.query !== this.suggestion?.query;
    this.suggestion = suggestion;
    if (isNewQuery) void this.search(suggestion.query);
  }

  private async search(query: string) {
    const generation = ++this.generation;
    this.isSearching = true;
    this.heldKey = null;
    try {
      const { mentionActions } = this.props();
      await this.picker.search(query, mentionActions && Object.keys(mentionActions));
    } catch (error) {
      console.warn("[mentions] search failed:", error);
      if (generation === this.generation) this.picker.reset();
    }
    if (generation === this.generation) this.settle();
  }

  private settle() {
    const { heldKey: key, suggestion } = this;
    this.isSearching = false;
    this.heldKey = null;
    if (!key || !suggestion || performance.now() > key.until) return;
    const { view } = suggestion.editor;
    view.someProp("handleKeyDown", (handle) => handle(view, key.event));
  }

  @action private end() {
    this.generation++;
    this.suggestion = null;
    this.isOffered = false;
    this.isSearching = false;
    this.heldKey = null;
    this.picker.reset();
    this.props().mentionReset?.();
  }

  private onKeyDown(event: KeyboardEvent): boolean {
    const { picker, rows } = this;
    const { key } = event;
    // The menu takes its own Escape. With none in sight, the key is the owner's.
    if (key === "Escape" && rows.length === 0 && !this.isSearching) this.props().onEscape?.();
    if (event.shiftKey || event.ctrlKey || event.metaKey || event.altKey) return false;

    const chooses = key === "Enter" || key === "Tab";
    if (chooses && this.isSearching) {
      this.heldKey = { event, until: performance.now() + heldKeyMs };
      return true;
    }
    const row = rows[picker.selectedIndex];
    if (!row) return false;
    if (chooses || (key === "ArrowRight" && row.kind === "category")) this.choose(row);
    else if (key === "ArrowLeft" && picker.openCategoryId) picker.closeCategory?.();
    else if (key === "ArrowDown") picker.move(1);
    else if (key === "ArrowUp") picker.move(-1);
    else return false;
    return true;
  }
}
