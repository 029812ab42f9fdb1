import { action, observable } from "mobx";
import type { OpenApp } from "../open-app.ts";

/** What a user has typed for an app and not saved. It is still there after the tab was closed, and in the next page. */
export class TypedText {
  /** Null while nothing is being typed. */
  @observable accessor value: string | null;
  private readonly key: string;

  constructor(
    private readonly app: OpenApp,
    field: string,
  ) {
    this.key = `${app.appId}:${field}`;
    this.value = app.typedTexts?.get(this.key)?.text ?? null;
  }

  @action set(text: string | null) {
    this.value = text;
    const texts = this.app.typedTexts;
    if (text !== null) texts?.put(this.key, { text });
    else if (texts?.get(this.key)) texts.remove(this.key);
  }
}
