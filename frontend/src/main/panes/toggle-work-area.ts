import { runtime } from "../../runtime.ts";

/** Who has written in the work area sees by the caret where that goes on. */
export function toggleWorkArea() {
  const { activePane, work } = runtime.panes;
  const takesKeyboard = work.visible && activePane === work;
  runtime.panes.setWorkVisible(!work.visible);
  if (takesKeyboard) focusMessageBox();
}

export function focusMessageBox() {
  const { chat, isCovered, appSurfaceOpen, work } = runtime.panes;
  if (chat.waitsForPress || isCovered || appSurfaceOpen || work.maximized || chat.homeOpen) return;
  const input = chat.draft ? chat.draft.input : chat.shownTab?.composerStore;
  input?.requestFocusEnd();
}
