/** The scope of shortcuts while the keyboard is in a composer. */
export const COMPOSER_SCOPE = "composer";
/** Sent to the window: the composer that has the keyboard opens its "@" menu. */
export const OPEN_COMPOSER_ADD_EVENT = "open-composer-add";
/** Sent to the window: the composer that the user is at opens its model picker. */
export const OPEN_MODEL_SWITCHER_EVENT = "open-model-switcher";
export const OPEN_EFFORT_SWITCHER_EVENT = "open-effort-switcher";
