/*
 * Shows the drive's files under a header whose title and menu follow the state of the tree. The
 * tree is opened on demand along with the code of the file view, so the header must also do
 * without it. A ref to the list is shared between the view and the menu, which uses it to hand
 * over the keyboard.
 */
import { t } from "@lingui/core/macro";
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import { observer } from "mobx-react-lite";
import { type RefObject, useRef } from "react";
import { formatShortcutDisplay } from "#shared/runtime/ground/shortcuts/shortcut-display.ts";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../../components/menu/browser-dropdown-menu.tsx";
import {
  BrowserMenuItem,
  BrowserMenuSeparator,
  nativeItemsToMenuElements,
} from "../../../components/menu/menu-elements.tsx";
import { onDemand } from "../../../components/on-demand.tsx";
import { SpinnerRing } from "../../../components/spinner/spinner-ring.tsx";
import type { DriveList } from "../../../drive/drive-list.ts";
import { runtime } from "../../../runtime.ts";
import { HeaderButton, SidebarHeader } from "../header/sidebar-header.tsx";

/**
 * The import is started first and awaited last, so code and tree load side by side. If they take
 * 300ms and 200ms, the wait is about 300ms, not 500. The view is not drawn before the tree has
 * been opened.
 */
const DriveFiles = onDemand(async () => {
  const views = import("../../../drive/drive-files.tsx");
  await runtime.drive.openTree();
  return (await views).DriveFiles;
});

export const DriveTab = observer(function DriveTab() {
  // Undefined until there is a tree, and the title then reads "Drive".
  const isTrash = runtime.drive.tree?.trash.isOpen;
  const list = useRef<DriveList>(null);
  // A visitor, or a user with no space open, gets the header without a menu.
  const hasMenu = runtime.session.isLoggedInAsUser && runtime.space.currentSpaceId !== null;
  return (
    <>
      <SidebarHeader
        title={isTrash ? t`Trash` : t`Drive`}
        action={hasMenu && <MoreMenu list={list} />}
      />
      <DriveFiles listRef={list} />
    </>
  );
});

const MoreMenu = observer(function MoreMenu({ list }: { list: RefObject<DriveList | null> }) {
  const { actions, drive } = runtime;
  // While files are uploading, the menu gives way to a spinner in a button that has no action.
  if (drive.tree?.uploads.isUploading) {
    return (
      <HeaderButton label={t`Uploading…`} aria-disabled>
        <SpinnerRing size={14} />
      </HeaderButton>
    );
  }
  const trash = drive.tree?.trash;
  const toggleTrash = () => {
    trash?.toggle();
    // The other list is drawn by then.
    requestAnimationFrame(() => list.current?.focus());
  };
  // Nothing is created in the trash, so its menu leaves that section out. It is also left out
  // while there is no tree, when only the file search remains.
  const create = trash?.isOpen ? null : drive.tree?.commands.createMenu();
  // What has the focus when a menu opens gets it back.
  const onOpenChange = (isOpen: boolean) => isOpen && list.current?.focus();
  return (
    <BrowserDropdownMenu align="end" width={220} onOpenChange={onOpenChange}>
      <BrowserDropdownMenuTrigger>
        <HeaderButton label={t`More`}>
          <DotsThreeIcon size={18} weight="bold" />
        </HeaderButton>
      </BrowserDropdownMenuTrigger>
      <BrowserDropdownMenuContent>
        <BrowserMenuItem
          shortcut={formatShortcutDisplay("mod+shift+f")}
          onSelect={() => actions.openFileSearch()}
        >
          {t`Search files`}
        </BrowserMenuItem>
        {create && (
          <>
            <BrowserMenuSeparator />
            {nativeItemsToMenuElements(create.items, create.select)}
          </>
        )}
        {trash && (
          <>
            <BrowserMenuSeparator />
            <BrowserMenuItem onSelect={toggleTrash}>
              {trash.isOpen ? t`Back to space` : t`Open trash`}
            </BrowserMenuItem>
          </>
        )}
      </BrowserDropdownMenuContent>
    </BrowserDropdownMenu>
  );
});
