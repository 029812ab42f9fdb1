import { type RefObject, useEffect, useRef } from "react";
import type { ComposerInput } from "#shared/runtime/conversation/composer/composer-input.ts";
import type { MentionAction } from "#shared/runtime/conversation/mentions/mention-rows.ts";
import { runtime } from "../../runtime.ts";

interface MentionActionsProps {
  box: RefObject<HTMLElement | null>;
  store: ComposerInput;
  onFiles(files: File[]): void;
}

/**
 * Carries out the action rows of the "@" menu. The page has one handler for them, and many composers:
 * it belongs to the one that got the keyboard last, since only there a menu can be open.
 */
export function MentionActions({ box, store, onFiles }: MentionActionsProps) {
  const picker = useRef<HTMLInputElement>(null);

  useEffect(() => {
    const element = box.current;
    const act = ({ id }: MentionAction) => {
      if (id === "attach-files") picker.current?.click();
      else if (store.mode === "ask") store.clearMode();
      else store.setMode("ask");
    };
    const claim = () => runtime.mentions.setActionHandler(act);
    if (element?.contains(document.activeElement)) claim();
    element?.addEventListener("focusin", claim);
    return () => {
      element?.removeEventListener("focusin", claim);
      runtime.mentions.clearActionHandler(act);
    };
  }, [box, store]);

  return (
    <input
      ref={picker}
      type="file"
      multiple
      hidden
      onChange={({ target }) => {
        if (target.files?.length) onFiles([...target.files]);
        // Else the same file could not be picked again.
        target.value = "";
      }}
    />
  );
}
