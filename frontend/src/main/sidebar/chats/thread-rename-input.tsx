import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { maxNameLength } from "#shared/types/typed-name.ts";
import { usePageEnd } from "../../../components/field/use-page-end.ts";
import { useFirstEscape } from "../../../components/shortcut/use-first-escape.ts";
import { smoothCorners } from "../../../components/tokens/corners.ts";
import { runtime } from "../../../runtime.ts";

/** Its text stands where the title stood. */
const Input = styled.input`
  height: 20px;
  margin-left: -4px;
  padding: 0 4px;
  border: 0;
  background: var(--fill-subtle);
  box-shadow: 0 0 0 1px var(--border-visible);
  color: inherit;
  font-size: 14px;
  ${smoothCorners("var(--radius-md)")}
`;

export const ThreadRenameInput = observer(function ThreadRenameInput() {
  const { frame } = runtime;
  useFirstEscape(() => frame.stopEditingThread());
  usePageEnd(commitRename);
  return (
    <Input
      ref={takeKeyboard}
      aria-label={t`Chat name`}
      maxLength={maxNameLength}
      value={frame.editingThreadValue}
      onChange={({ target }) => frame.updateEditingThreadValue(target.value)}
      onKeyDown={({ key, nativeEvent }) =>
        key === "Enter" && !isComposingKey(nativeEvent) && commitRename()
      }
      // Who looks at another window goes on in the name.
      onBlur={({ target }) => target !== document.activeElement && commitRename()}
    />
  );
});

/** The field may also come back in the middle of a word. */
function takeKeyboard(input: HTMLInputElement | null) {
  // With the focus comes what was typed before, in place of the old name. `select` would bring it too early.
  if (input?.value === runtime.frame.editingThreadOriginalTitle)
    input.setSelectionRange(0, input.value.length);
  input?.focus({ preventScroll: true });
}

export function commitRename() {
  runtime.frame.commitEditingThread().catch((err) => {
    runtime.logger.warn("sidebar", "Failed to rename a thread", { err });
    runtime.toast.error(t`Something went wrong`);
  });
}
