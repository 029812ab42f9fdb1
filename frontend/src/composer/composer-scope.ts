/** The scope of shortcuts while the keyboard is in a composer. */
export const COMPOSER_SCOPE = "composer";
/** Sent to the window: the composer that has the keyboard opens its "@" menu. */
export const OPEN_COMPOSER_ADD_EVENT = "open-composer-add";
/** Sent to the window: the composer that the user is at opens its model picker. */
export const openModelSwitcherEvent = "open-model-switcher";
export const openEffortSwitcherEvent = "open-effort-switcher";
