/*
 * Describes a tab for the browser's history, downloads or ad blocking, with everything it shows
 * derived from the type given at construction. The texts are looked up on each read, so they
 * follow the language in force then.
 */
import { t } from "@lingui/core/macro";
import type { TabConfigOf } from "../../../types/tab-config.ts";
import { type TabIcon, tabIconForConfig } from "../../ground/icons/tab-icon.ts";
import type { BrowserListType, TabBase } from "../../workspace/tabs/open-tab.ts";

/** One of the lists of what the browser remembers. The store of each has all that it shows. */
export class BrowserListTab<Type extends BrowserListType> implements TabBase<Type> {
  readonly config: TabConfigOf<Type>;
  readonly tabIcon: TabIcon;

  constructor(
    readonly id: string,
    readonly type: Type,
  ) {
    // The compiler can't prove that an object with a generic type field is the matching config,
    // hence the cast.
    this.config = { type } as TabConfigOf<Type>;
    this.tabIcon = tabIconForConfig(this.config);
  }

  get title(): string {
    return textsOf(this.type)[0];
  }

  get displayTitle(): string {
    return this.title;
  }

  get tabSubtitle(): string {
    return textsOf(this.type)[1];
  }
}

/**
 * There is no default, so a further list type without a case here fails the type check.
 */
function textsOf(type: BrowserListType): [title: string, subtitle: string] {
  switch (type) {
    case "browser-history":
      return [t`History`, t`Browsing history`];
    case "browser-downloads":
      return [t`Downloads`, t`Browser downloads`];
    case "browser-adblock":
      return [t`Ad blocker`, t`Ad blocking activity and allowed sites`];
  }
}
