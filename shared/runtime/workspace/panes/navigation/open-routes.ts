import { t } from "@lingui/core/macro";
import { textOf } from "../../../../json.ts";
import { idOfEarlierName } from "../../../../sync/earlier-containers.ts";
import type { SqlRow } from "../../../../sync/engine.ts";
import { selectAppDriveItem, selectDriveItemSpace } from "../../../../sync/queries/drive.ts";
import { selectMessageById } from "../../../../sync/queries/messages.ts";
import { selectSkillById } from "../../../../sync/queries/skills.ts";
import type { Query, Statement } from "../../../../sync/queries/sql.ts";
import type { FileTabConfig, TabConfig, TabType } from "../../../../types/tab-config.ts";
import {
  type DeepLinkRoute,
  type DriveFileTarget,
  searchParam,
} from "../../../../url/deep-link.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { splitFsPath } from "../../../files/drive/node-keys.ts";
import { waitAtMost } from "../../../ground/db/time-limit.ts";
import type { OpenOptions } from "../open-defaults.ts";
import type { PaneNavigation } from "./pane-navigation.ts";

/** What a device shows that works as a computer; all else belongs to a user. */
const routesOfComputer: readonly DeepLinkRoute["type"][] = [
  "browser-tab",
  "terminal",
  "tab",
  "desktop",
];

/** Whoever has clicked a link waits for it. */
const listingMs = 1_000;

/** Does what an in-app link names. */
export async function resolveOpenRoute(
  navigation: PaneNavigation,
  runtime: AppRuntime,
  route: DeepLinkRoute,
  options: OpenOptions,
): Promise<unknown> {
  const { apps, automations, computerSettings, customize, session, settings, space, tabs } =
    runtime;
  if (session.isLoggedInAsComputer && !routesOfComputer.includes(route.type)) {
    throw new Error(t`Sign in to open this link.`);
  }
  const open = <Type extends TabType>(config: TabConfig & { type: Type }) =>
    navigation.openResource<Type>({ ...options, config });
  const showRunning = async (id: string) => {
    await computerSettings.whenRead();
    if (!navigation.openBackgroundResource(id, options))
      throw new Error(t`This is no longer open.`);
  };
  switch (route.type) {
    case "thread":
      return open({ type: "thread", threadId: route.threadId });
    case "message": {
      const message = await findRow(runtime, selectMessageById(route.messageId));
      if (!message) throw new Error(t`This message was not found.`);
      const threadId = String(message.thread_id);
      return open({ type: "thread", threadId, scrollToMessageId: route.messageId });
    }
    case "new":
      return open({ type: "new", proposal: route.prompt });
    case "settings":
      return settings.open(route.section);
    case "customize":
      return openCustomize(runtime, route.section);
    case "store":
      return route.catalogItemId ? apps.openDetail(route.catalogItemId) : customize.open("apps");
    case "connect":
      return (await import("./chat-app-link.ts")).completeChatAppLink(runtime, route.token);
    case "app": {
      const { appId } = route;
      if (!space.currentSpaceId) throw new Error(`Cannot open app ${appId} without a space`);
      const viewMode = route.view === "build" ? "manage" : "preview";
      const config = { appName: "", spaceId: space.currentSpaceId, viewMode } as const;
      // An app that is gone closes its tab again, and must not take that of another thing with it.
      const isKnown = await findRow(runtime, selectAppDriveItem(appId)).catch(() => undefined);
      return navigation.openResource({
        ...options,
        config: { type: "app", appId, ...config },
        keepPreview: !isKnown,
      });
    }
    case "automation":
      return automations.openAutomationReference(route.automationId);
    case "skill":
      return open(await skillFile(runtime, route.skillId));
    case "secret-collection":
      return open({ type: "vault" }).show({ collectionId: route.collectionId });
    case "secret":
      return open({ type: "vault" }).show({ secretId: route.secretId });
    case "browser-tab":
      return showRunning(route.browserTabId);
    case "terminal":
      return showRunning(route.sessionId);
    case "tab": {
      const { tabType, tabId } = route;
      const isOpen = tabs.switcherTabs.some(({ id, type }) => id === tabId && type === tabType);
      if (!isOpen) throw new Error(t`This is no longer open.`);
      return tabs.activateTab(tabId);
    }
    case "desktop": {
      const { computerId, sessionId, focusTarget } = route;
      await computerSettings.whenRead();
      const computer = computerSettings.displayComputers.find(({ id }) => id === computerId);
      if (!computer) throw new Error(t`This computer is no longer there.`);
      const computerLabel = computer.label ?? computerId;
      return open({ type: "desktop", sessionId, computerId, computerLabel, focusTarget });
    }
  }
}

/** Shows a folder in the drive, and opens a file. */
export async function openDriveFile(
  navigation: PaneNavigation,
  runtime: AppRuntime,
  target: DriveFileTarget,
  options: OpenOptions,
): Promise<void> {
  const { path, url } = target;
  const { currentSpaceId } = runtime.space;
  const find = (id: string) => findRow(runtime, selectDriveItemSpace(id));
  let { containerId } = target;
  let container = await find(containerId);
  if (!container && currentSpaceId) {
    containerId = idOfEarlierName(currentSpaceId, containerId);
    container = await find(containerId);
  }
  const spaceId = textOf(container?.space_id);
  if (!spaceId) throw new Error(t`File not found`);
  // Such a link has the place of the item itself in the drive.
  const isItem = container?.type === "folder" || searchParam(url, "kind") !== undefined;
  const folder = { spaceId, containerId, path: isItem ? "" : path };
  const isFolder = isItem || (await isFolderInContainer(runtime, { ...target, containerId }));
  if (isFolder && (await runtime.drive.openFolderReference(folder))) return;
  const config: FileTabConfig = { type: "file", filePath: path, containerId, spaceId };
  const tab = navigation.openResource({ ...options, config });
  tab.revealPart(url);
}

/** Where nobody can say in time what lies there, a name with a dot is that of a file. */
async function isFolderInContainer(
  { drive, fs }: AppRuntime,
  { containerId, extension, path }: DriveFileTarget,
): Promise<boolean> {
  const { dirPath, entryName } = splitFsPath(path);
  const readType = async () => {
    return (await drive.cache.fs.readTypes(containerId, dirPath, [entryName])).get(entryName);
  };
  const known = await readType();
  if (!known) await waitAtMost(listingMs, fs.loadDirectory(containerId, dirPath)).catch(() => {});
  const type = known ?? (await readType());
  return type ? type === "dir" : !extension;
}

function openCustomize({ actions, customize }: AppRuntime, section: string | undefined) {
  if (section === "automations") return actions.openAutomations();
  if (section === undefined || section === "apps" || section === "skills") {
    return customize.open(section);
  }
  throw new Error(`Unknown Customize section: ${section}`);
}

async function skillFile(runtime: AppRuntime, skillId: string): Promise<FileTabConfig> {
  const skill = await findRow(runtime, selectSkillById(skillId));
  const [spaceId, containerId, filePath] = [
    skill?.space_id,
    skill?.container_drive_item_id,
    skill?.file_path,
  ].map(textOf);
  if (!spaceId || !containerId || !filePath) throw new Error(t`This skill is no longer there.`);
  return { type: "file", filePath, containerId, spaceId };
}

async function findRow({ db }: AppRuntime, query: Query): Promise<SqlRow | undefined> {
  const [row] = await db.getAll(...(query as Statement));
  return row;
}
