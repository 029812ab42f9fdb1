import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type FocusEvent, type KeyboardEvent, useEffect, useLayoutEffect, useRef } from "react";
import type { NameField } from "#shared/runtime/files/drive/changes/name-field.ts";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { maxNameLength } from "#shared/types/typed-name.ts";
import { TreeRenameInput } from "../components/tree/tree-row.tsx";
import type { DriveList } from "./drive-list.ts";

/** Whoever leaves the field by opening a menu or another window comes back to it. */
const leaveAfterMs = 100;

interface NameInputProps {
  field: NameField;
  list: DriveList;
}

/** Stands in a row in place of its name. */
export const NameInput = observer(function NameInput({ field, list }: NameInputProps) {
  const input = useRef<HTMLInputElement>(null);
  const leaving = useRef<ReturnType<typeof setTimeout>>(undefined);

  useLayoutEffect(() => {
    const element = input.current;
    const isFirstShown = list.namedEntry !== field.entry && !field.isTakenBack;
    list.namedEntry = field.entry;
    // Whoever scrolls back to it may be writing elsewhere by now.
    if (isFirstShown || element?.closest("[role=tree]") === document.activeElement) {
      element?.focus({ preventScroll: true });
    }
    if (field.value === field.entry?.oldName) selectStem(element);
    else element?.setSelectionRange(field.value.length, field.value.length);
    return () => {
      if (document.activeElement === element) list.focus();
    };
  }, [field, list]);
  useEffect(() => () => clearTimeout(leaving.current), []);

  const onKeyDown = (event: KeyboardEvent) => {
    // The keys of the list are those of the text here. It gives up the name by itself.
    if (event.key !== "Escape") event.stopPropagation();
    if (event.key === "Enter" && !isComposingKey(event.nativeEvent)) void finish();
  };
  const finish = async () => {
    const isFinished = field.finish();
    // What is typed from here on is for elsewhere, also while the name is on its way.
    if (field.entry && !field.isInSight) list.focus();
    await isFinished;
    // It was refused.
    if (field.isInSight && document.activeElement?.role === "tree") input.current?.focus();
  };
  const onBlur = ({ currentTarget, relatedTarget }: FocusEvent) => {
    // A press on another row finishes the name by itself.
    const isInList = relatedTarget instanceof Element && relatedTarget.role === "tree";
    if (isInList)
      return void (field.isInSight && requestAnimationFrame(() => input.current?.focus()));
    leaving.current = setTimeout(() => {
      // The window itself was left.
      if (document.activeElement !== currentTarget) void field.finish({ isLeaving: true });
    }, leaveAfterMs);
  };

  const isItem = field.entry !== null && !("containerId" in field.entry);
  return (
    <TreeRenameInput
      ref={input}
      aria-label={t`Name`}
      // Files have the limit of their disk.
      maxLength={isItem ? maxNameLength : undefined}
      value={field.value}
      onChange={({ target }) => field.update(target.value)}
      onClick={(event) => event.stopPropagation()}
      onKeyDown={onKeyDown}
      onFocus={() => clearTimeout(leaving.current)}
      onBlur={onBlur}
    />
  );
});

/** The ending of a file mostly stays. */
function selectStem(input: HTMLInputElement | null) {
  const end = input?.value.lastIndexOf(".") ?? 0;
  if (end > 0) input?.setSelectionRange(0, end);
  else input?.select();
}
