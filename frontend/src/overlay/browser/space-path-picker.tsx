/*
 * Lets the user pick a place in a folder tree, type a name if asked to, and confirm, cancel or
 * request a new folder. The tree comes as a flat list of rows whose depth and folding are worked
 * out outside, so unfolding a row only sends a request. The selection and the typed name are held
 * here until the opener sends different ones. One key handler around everything serves both the
 * tree and the name field. Mouse and keys lead to the same choose, toggle and confirm functions,
 * so the rules need changing in one place only.
 */
import { t } from "@lingui/core/macro";
import { FolderPlusIcon } from "@phosphor-icons/react/FolderPlus";
import { type KeyboardEvent, type MouseEvent, useEffect, useId, useRef, useState } from "react";
import styled from "styled-components";
import { driveItemIcon } from "#shared/runtime/ground/icons/drive-item-icon.ts";
import { takeKeyboard } from "#shared/runtime/ground/page/focus.ts";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { type SavePlace, spaceRootId } from "#shared/types/save-place.ts";
import { Button, PlainButton, PrimaryButton } from "../../components/button/button.tsx";
import { TextInput } from "../../components/field/text-input.ts";
import { FieldError } from "../../components/form/field-parts.tsx";
import { DriveTypeIcon } from "../../components/icon/drive-type-icon.tsx";
import { RowList } from "../../components/list/row-list.tsx";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { ModalHeader } from "../../components/modal/modal-header.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { TreeGuideCorner, TreeGuideLine, TreeLines } from "../../components/tree/tree-lines.tsx";
import {
  TreeFoldIcon,
  TreeRowIcon,
  TreeRowLabel,
  TreeRowLabelText,
  TreeSubRow,
} from "../../components/tree/tree-row.tsx";
import { TreeRowContainer } from "../../components/tree/tree-row-container.tsx";
import { DialogFooter } from "../dialogs/dialog-buttons.ts";
import type { PanelContentProps } from "../panel-content.ts";
import { pressProps } from "./press-props.ts";

/**
 * Used for the list, for its style variable and for the height computed below, which must all
 * agree.
 */
const rowHeight = 28;
const listHeight = 250;

/**
 * Makes no box of its own: it only catches keys that bubble up, and its children take part in the
 * layout of the parent.
 */
const Keys = styled.div`
  display: contents;
`;

const Body = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  gap: ${spacing.lg}px;
  min-height: 0;
  padding: ${spacing.xl}px;
`;

const NameLine = styled.label`
  display: flex;
  flex: none;
  align-items: center;
  gap: ${spacing.md}px;
  font-size: ${fontSizes.body}px;
`;

const Places = styled.div`
  display: flex;
  flex: 0 1 auto;
  min-height: ${rowHeight}px;
  padding: ${spacing.sm}px 0;
  border: 1px solid var(--border);
  outline: none;
  ${smoothCorners("var(--radius-lg)")}

  --sidebar-row-height: ${rowHeight}px;
`;

const Note = styled.p`
  padding: ${spacing.lg}px;
  color: var(--text-muted);
  font-size: ${fontSizes.body}px;
`;

/**
 * The automatic margin keeps the first button at the left and pushes the others to the right, so
 * the order of the buttons matters.
 */
const Footer = styled(DialogFooter)`
  justify-content: flex-start;

  > :first-child {
    margin-right: auto;
  }
`;

export interface SpacePathPickerProps {
  title?: string;
  message?: string;
  name?: string;
  nameLabel?: string;
  showNameField?: boolean;
  confirmLabel?: string;
  currentSpaceName?: string;
  selectedLocationId?: string;
  canCreateFolder?: boolean;
  locations: readonly SavePlace[];
  /** What was confirmed is being done. */
  busy?: boolean;
  /** Why that has failed. */
  error?: string | null;
}

/**
 * A confirm carries a name only if the name field is shown. The root goes out as spaceRootId, with
 * an empty path if it is not among the locations.
 */
export type SpacePathPickerAction =
  | { type: "selectLocation" | "toggleLocation"; locationId: string }
  | { type: "confirm"; name?: string; locationId: string; path: string }
  | { type: "newFolder"; parentId: string; path: string }
  | { type: "cancel" };

/** The choice of a place in the drive of the space. */
export function SpacePathPicker({
  title = t`Choose space destination`,
  message = t`Choose a destination in the current Space.`,
  name = "",
  nameLabel = t`Name:`,
  showNameField = false,
  confirmLabel = t`Choose`,
  currentSpaceName = t`Current space`,
  selectedLocationId = spaceRootId,
  canCreateFolder = true,
  locations,
  busy = false,
  error,
  onAction,
}: SpacePathPickerProps & PanelContentProps) {
  const send: (action: SpacePathPickerAction) => void = onAction;
  const tree = useRef<HTMLDivElement>(null);
  const listId = useId();
  const [typedName, setTypedName] = useFromOpener(name);
  const [selectedId, select] = useFromOpener(selectedLocationId);
  // With a name field, its autoFocus takes the keyboard; without one the tree does, so that the
  // arrows work at once. What takeKeyboard returns serves as the cleanup of the effect.
  useEffect(
    () =>
      showNameField ? undefined : takeKeyboard(() => tree.current?.focus({ preventScroll: true })),
    [showNameField],
  );

  // Undefined when the selected id is not in the list. The id and path below then fall back to the
  // root of the space.
  const selected = locations.find(({ id }) => id === selectedId);
  const locationId = selected?.id ?? spaceRootId;
  const path = selected?.path ?? "";
  // No selected row means the root, which counts as a place. Only an explicit false in holdsFiles
  // rules a row out; undefined does not.
  const isPlace = !selected?.disabled && selected?.holdsFiles !== false;
  // Few rows get just the height they need. Nine rows already take 9 * 28 = 252 before the
  // padding, so the result is held at 250.
  const fullHeight = Math.min(listHeight, locations.length * rowHeight + 2 * spacing.md);
  // A name of nothing but spaces counts as empty.
  const canConfirm = isPlace && !busy && (!showNameField || typedName.trim() !== "");

  // The local selection changes at once, without waiting for the opener to send the id back.
  const choose = (id: string) => {
    select(id);
    send({ type: "selectLocation", locationId: id });
  };
  const toggle = (id: string) => send({ type: "toggleLocation", locationId: id });
  const confirm = () => {
    const named = showNameField ? { name: typedName.trim() } : {};
    // Checked here as well as on the button, because Enter in the tree or the name field calls
    // this directly.
    if (canConfirm) send({ type: "confirm", ...named, locationId, path });
  };
  const move = (step: 1 | -1) => {
    // Disabled rows are left out, so the arrows step over them.
    const open = locations.filter(({ disabled }) => !disabled);
    const from = Math.max(0, open.indexOf(selected as SavePlace));
    // Held within the list, without wrapping: on the last of three rows, a step down gives min(3,
    // 2) = 2 and stays there. With no open rows the index is -1, next is undefined and nothing is
    // chosen.
    const next = open[Math.min(Math.max(from + step, 0), open.length - 1)];
    if (next) choose(next.id);
  };
  const open = (isExpanded: boolean) => {
    // The action only flips a row, so it is sent only if the row is not yet as wanted. Arrow right
    // on an open folder would otherwise close it.
    if (selected?.hasChildren && selected.isExpanded !== isExpanded) toggle(selected.id);
  };

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // While an input method composes text, Enter and the arrows belong to it; Enter would
    // otherwise confirm a half-written name.
    if (isComposingKey(event.nativeEvent)) return;
    const { target } = event;
    // A button has the keyboard, and takes this key itself.
    if (event.key === "Enter" && target instanceof HTMLButtonElement) return;
    // There the arrows to the sides are those of the text.
    const isInField = target instanceof HTMLInputElement;
    // Looks up what the key does. In the name field the two side arrows are not in the table,
    // since spreading false adds nothing.
    const act = {
      ArrowDown: () => move(1),
      ArrowUp: () => move(-1),
      Enter: confirm,
      Escape: () => send({ type: "cancel" }),
      ...(!isInField && { ArrowRight: () => open(true), ArrowLeft: () => open(false) }),
    }[event.key];
    // Other keys pass untouched, which is what keeps typing and Tab working.
    if (!act) return;
    event.preventDefault();
    // Keeps a handled key from outer handlers, which might act on the same Escape or Enter.
    event.stopPropagation();
    act();
  };

  // The focus stays on the tree, and aria-activedescendant names the selected row. It must be
  // built from listId and the place's id just as the id of PlaceRow is, or assistive technology
  // will not find the row.
  return (
    <Keys onKeyDown={onKeyDown}>
      <ModalHeader title={title} onClose={() => send({ type: "cancel" })} />
      <Body>
        <DialogText>{message}</DialogText>
        {showNameField && (
          <NameLine>
            {nameLabel}
            <TextInput
              id="space-path-picker-name"
              autoFocus
              spellCheck={false}
              value={typedName}
              onChange={({ target }) => setTypedName(target.value)}
            />
          </NameLine>
        )}
        <Places
          ref={tree}
          role="tree"
          tabIndex={0}
          aria-label={currentSpaceName}
          aria-activedescendant={selected && `${listId}-${selected.id}`}
          style={{ height: locations.length > 0 ? fullHeight : undefined }}
        >
          {locations.length === 0 ? (
            <Note>{t`No Space folders available.`}</Note>
          ) : (
            <RowList
              role="presentation"
              rows={locations}
              rowHeight={rowHeight}
              keyOf={({ id }) => id}
              currentKey={selected?.id ?? null}
            >
              {(place) => (
                <PlaceRow
                  key={place.id}
                  id={`${listId}-${place.id}`}
                  place={place}
                  isSelected={place === selected}
                  onSelect={() => choose(place.id)}
                  onToggle={() => toggle(place.id)}
                />
              )}
            </RowList>
          )}
        </Places>
        {selected?.holdsFiles === false && (
          <DialogText>{t`"${{ name: selected.name }}" can't hold files`}</DialogText>
        )}
        {error && <FieldError role="alert">{error}</FieldError>}
      </Body>
      <Footer>
        <PlainButton
          left={<FolderPlusIcon size={14} />}
          disabled={!canCreateFolder || !isPlace || busy}
          {...pressProps(() => send({ type: "newFolder", parentId: locationId, path }))}
        >
          {t`New folder`}
        </PlainButton>
        <Button {...pressProps(() => send({ type: "cancel" }))}>{t`Cancel`}</Button>
        <PrimaryButton disabled={!canConfirm} loading={busy} {...pressProps(confirm)}>
          {confirmLabel}
        </PrimaryButton>
      </Footer>
    </Keys>
  );
}

interface PlaceRowProps {
  id: string;
  place: SavePlace;
  isSelected: boolean;
  onSelect(): void;
  onToggle(): void;
}

/**
 * Draws one row of the tree. A press on the row selects it, and a press on the icon folds it if it
 * has children; without children the icon has no handler, and the press goes on to the row and
 * selects it.
 */
function PlaceRow({ id, place, isSelected, onSelect, onToggle }: PlaceRowProps) {
  const { depth, disabled, hasChildren, isExpanded, kind, lineLevels, name } = place;
  const icon = driveItemIcon({
    type: kind,
    name,
    appId: kind === "app" ? place.id : null,
    appName: name,
    isStorage: kind === "storage",
    isMount: kind === "mount",
    isContainer: true,
    hasChildren,
    isExpanded,
  });
  const press = (act: () => void) => (event: MouseEvent) => {
    event.preventDefault();
    // The icon lies inside the row, which has a handler of its own. Without this, folding a place
    // would select it too.
    event.stopPropagation();
    if (event.button === 0) act();
  };
  // Depth counts from 0 but aria-level from 1, so a top row is level 1. A disabled row takes no
  // pointer events, which is what stops the mouse from selecting it.
  return (
    <TreeRowContainer
      id={id}
      role="treeitem"
      aria-level={depth + 1}
      aria-selected={isSelected}
      aria-disabled={disabled || undefined}
      aria-expanded={hasChildren ? isExpanded : undefined}
      selected={isSelected}
      style={{ pointerEvents: disabled ? "none" : undefined }}
      onMouseDown={press(onSelect)}
    >
      <TreeSubRow data-disabled={disabled || undefined}>
        {depth > 0 && (
          <TreeLines
            lineLevels={lineLevels}
            currentHasBefore
            currentHasAfter={!lineLevels.at(-1)}
            Line={TreeGuideLine}
            Corner={TreeGuideCorner}
          />
        )}
        <TreeRowIcon onMouseDown={hasChildren ? press(onToggle) : undefined}>
          {hasChildren ? (
            <TreeFoldIcon isExpanded={isExpanded}>
              <DriveTypeIcon icon={icon} size={16} />
            </TreeFoldIcon>
          ) : (
            <DriveTypeIcon icon={icon} size={16} />
          )}
        </TreeRowIcon>
        <TreeRowLabel>
          <TreeRowLabelText>{name}</TreeRowLabelText>
        </TreeRowLabel>
      </TreeSubRow>
    </TreeRowContainer>
  );
}

/** Can be changed here, and begins anew with each other value that the opener sends. */
function useFromOpener(value: string): [string, (value: string) => void] {
  // The opener's value is kept beside the user's own, to tell a new value from a mere rerender. If
  // "a" was sent and "ab" typed, another "a" keeps "ab", while a "c" replaces it.
  const [state, setState] = useState({ sent: value, own: value });
  // Setting state while rendering makes React render again at once, before anything shows. The
  // condition ends this, as sent then equals value.
  if (state.sent !== value) setState({ sent: value, own: value });
  // Until that second render the old state is still at hand, so the new value is returned instead
  // of the outdated one.
  return [state.sent === value ? state.own : value, (own) => setState({ sent: value, own })];
}
