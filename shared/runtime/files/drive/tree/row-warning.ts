import { t } from "@lingui/core/macro";
import { action, observable } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";

const warningShownMs = 3000;

/** Tells below a row why what the user wants there can't be done. */
export class RowWarning {
  @observable accessor rowKey: string | null = null;
  @observable accessor message = "";
  @observable accessor isOffline = false;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly runtime: AppRuntime) {}

  @action show(rowKey: string, message: string, shownMs = warningShownMs) {
    clearTimeout(this.timer);
    this.rowKey = rowKey;
    this.message = message;
    this.isOffline = false;
    this.timer = setTimeout(() => this.dismiss(), shownMs);
  }

  /** Answers whether there is a network, and warns when there is none. */
  @action guard(rowKey: string): boolean {
    const isOnline = this.runtime.utils.isOnline();
    if (isOnline) return true;
    this.show(rowKey, t`No internet connection`);
    this.isOffline = true;
    return false;
  }

  @action dismiss() {
    clearTimeout(this.timer);
    this.rowKey = null;
  }
}
