/*
 * Describes the menu entries for secrets, environments and collections as data, and shows them
 * where the pointer is. An entry pairs an id and a label with the closure that does the work. The
 * native menu gets just the plain parts and answers with an id, which is then looked up in the
 * same list. Apart from copying a name, the entries hand over to the page or its dialogs.
 */
import { t } from "@lingui/core/macro";
import { type MouseEvent, useEffect, useState } from "react";
import type { OpenVault } from "#shared/runtime/control/vault/open-vault.ts";
import type {
  SecretCollection,
  SecretEnvironment,
} from "#shared/runtime/control/vault/secret-collections-store.ts";
import type { SecretRecord } from "#shared/runtime/control/vault/secret-record.ts";
import type { NativeMenuItem } from "#shared/types/menu.ts";
import { menuPointOf } from "../../components/menu/native-menu.ts";
import { PointMenu } from "../../components/menu/point-menu.ts";
import { useOverlayClient } from "../../components/overlay/inside-panel.ts";
import { runtime } from "../../runtime.ts";

export interface VaultAction {
  /**
   * Has to be unique within one list, since `runAction` takes the first match. Separate menus may
   * reuse an id, as "delete" does.
   */
  id: string;
  label: string;
  destructive?: boolean;
  run(): void;
}

/**
 * A connection gets no Edit entry, so its ids are copyName, move, delete; for other secrets edit
 * comes second.
 */
export function secretActions(page: OpenVault, secret: SecretRecord): VaultAction[] {
  const { dialogs } = page;
  const edit = { id: "edit", label: t`Edit`, run: () => page.editSecret(secret.id) };
  return [
    { id: "copyName", label: t`Copy name`, run: () => runtime.copyToClipboard(secret.name) },
    ...(secret.isConnection ? [] : [edit]),
    { id: "move", label: t`Move to…`, run: () => dialogs.show({ kind: "move-secret", secret }) },
    {
      id: "delete",
      label: t`Delete`,
      destructive: true,
      run: () => page.requestDeletion(secret),
    },
  ];
}

/**
 * Renaming uses the dialog that also creates environments; passing `group` is what puts it into
 * edit mode.
 */
export function environmentActions(
  { dialogs }: OpenVault,
  group: SecretEnvironment,
): VaultAction[] {
  const { collectionId } = group;
  return [
    {
      id: "renameEnv",
      label: t`Rename`,
      run: () => dialogs.show({ kind: "environment", group, collectionId }),
    },
    {
      id: "deleteEnv",
      label: t`Delete`,
      destructive: true,
      run: () => dialogs.show({ kind: "delete-group", group }),
    },
  ];
}

/**
 * Without a `group` the collection dialog creates a new one.
 */
export function newCollectionAction({ dialogs }: OpenVault): VaultAction {
  const run = () => dialogs.show({ kind: "collection" });
  return { id: "newCollection", label: t`New collection`, run };
}

export function collectionActions({ dialogs }: OpenVault, group: SecretCollection): VaultAction[] {
  return [
    { id: "edit", label: t`Edit`, run: () => dialogs.show({ kind: "collection", group }) },
    {
      id: "delete",
      label: t`Delete`,
      destructive: true,
      run: () => dialogs.show({ kind: "delete-group", group }),
    },
  ];
}

/** For the one menu of a narrow page. */
export function placeActions(page: OpenVault): VaultAction[] {
  const { dialogs, filter } = page;
  const group = filter.collection;
  // With no collection chosen there is nothing to rename, fill or delete.
  if (!group) return [newCollectionAction(page)];
  return [
    newCollectionAction(page),
    {
      id: "renameCollection",
      label: t`Rename collection`,
      run: () => dialogs.show({ kind: "collection", group }),
    },
    {
      id: "newEnvironment",
      label: t`New environment`,
      // `group` is left out here on purpose of the dialog's create mode; just the parent's id goes
      // along.
      run: () => dialogs.show({ kind: "environment", collectionId: group.id }),
    },
    {
      id: "deleteCollection",
      label: t`Delete collection`,
      destructive: true,
      run: () => dialogs.show({ kind: "delete-group", group }),
    },
  ];
}

/**
 * Leaves out `run`, so that the menu receives plain data and the closures stay here.
 */
export function menuItems(actions: readonly VaultAction[]): NativeMenuItem[] {
  return actions.map(({ id, label, destructive }) => ({ type: "item", id, label, destructive }));
}

/**
 * An id that is not in the list does nothing.
 */
export function runAction(actions: readonly VaultAction[], id: string) {
  actions.find((action) => action.id === id)?.run();
}

/** Answers what shows the actions where the event asks for a menu. */
export function useActionMenu() {
  const client = useOverlayClient();
  // The initializer runs once, so all renders of a component share one menu and the cleanup below
  // closes the one that was opened.
  const [menu] = useState(() => new PointMenu(client));
  // Closes an open menu with its component, or its entries would outlive what they act on.
  useEffect(() => () => menu.close(), [menu]);
  return (event: MouseEvent, actions: readonly VaultAction[]) => {
    event.preventDefault();
    // Keeps the handlers of outer elements, such as a row's container, from answering the same
    // event.
    event.stopPropagation();
    menu.open(menuItems(actions), menuPointOf(event.nativeEvent), (id) => runAction(actions, id));
  };
}
