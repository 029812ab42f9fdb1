import { action, observable } from "mobx";

export const TITLE_TYPING_STEP_MS = 30;

/** Shows a title letter by letter. */
export class TitleTyping {
  /** What stands so far; null while nothing is being typed. */
  @observable accessor text: string | null = null;

  private timer: ReturnType<typeof setTimeout> | undefined;

  start(title: string) {
    this.stop();
    this.show(title, 0);
  }

  @action stop() {
    clearTimeout(this.timer);
    this.text = null;
  }

  @action private show(title: string, length: number) {
    if (length >= title.length) return this.stop();
    this.text = title.slice(0, length);
    this.timer = setTimeout(() => this.show(title, length + 1), TITLE_TYPING_STEP_MS);
  }
}
