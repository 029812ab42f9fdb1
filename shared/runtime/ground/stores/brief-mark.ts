import { action, observable } from "mobx";

/** Says for a moment what was done just now, such as the key of the field that was copied. */
export class BriefMark {
  @observable accessor value: string | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly shownMs: number) {}

  @action show(value: string) {
    this.clear();
    this.value = value;
    this.timer = setTimeout(() => this.clear(), this.shownMs);
  }

  @action clear() {
    clearTimeout(this.timer);
    this.value = null;
  }
}
