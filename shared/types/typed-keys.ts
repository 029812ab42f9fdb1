/** A key that was pressed in one page and may be meant for another. */
export interface TypedKey {
  key: string;
  code: string;
  keyCode?: number;
  meta: boolean;
  control: boolean;
  alt: boolean;
  shift: boolean;
}

/**
 * Between a page and the row of all that was typed in its window while the keyboard was on its way. How a page gets its turn
 * there stands in `frontend/shell/README.md`.
 */
export interface TypedKeysBridge {
  /** With `isBack` it has come from there, and goes in front again. */
  keep(key: TypedKey, isBack: boolean): void;
  /** The page has the keyboard, and waits for the next key. While it is not ready only a chord can act. */
  ask(isReady: boolean): void;
  /** False while a key may yet lead the keyboard elsewhere: the display holds all others until then, if it can. */
  settle(isSettled: boolean): void;
  /** What has been kept up to the next chord is for nobody any more. */
  drop(): void;
  /** The user has pressed something here. What was typed for a web page before that is not for a field. */
  press(isInField: boolean): void;
  /** The page has lost the keyboard. */
  leave(): void;
}
