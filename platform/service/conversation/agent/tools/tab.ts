import { posix } from "node:path";
import { z } from "zod";
import type { JsonRecord } from "#shared/types/chat.ts";
import { draftState } from "../../../apps/draft-state.ts";
import { findApp } from "../../../apps/known-app.ts";
import { ownPage } from "./browser.ts";
import { action, type CallContext, optionalId, type Tool } from "./tool.ts";

const tabId = z.string();

export const tab: Tool = {
  name: "tab",
  about: "The tabs of the program that the user has open.",
  isOffered: ({ message, parts }) => {
    return parts.service.tools.hasPageOf(message.spaceId, message.userId);
  },
  actions: {
    open: action({
      about:
        "shows the user something. A file needs filePath and containerId, all else the id that its type names",
      isOnDevice: true,
      input: {
        type: z.enum(["file", "thread", "app", "browser", "terminal", "agent", "vault", "skills"]),
        filePath: z.string().optional(),
        containerId: optionalId.describe("The container in the drive"),
        threadId: optionalId,
        appId: optionalId,
        browserTabId: optionalId,
        sessionId: optionalId.describe("Of a terminal"),
        agentId: optionalId,
        pane: z.enum(["chat", "work"]).optional(),
      },
      facts: {
        path: ({ filePath }) => filePath,
        title: titleOf,
        url: (input, call) => ownPage(input, call)?.url,
      },
      async flaw({ type, appId }, { message, service }) {
        const app = type === "app" && appId ? findApp(service, appId) : null;
        if (app?.spaceId !== message.spaceId) return null;
        const { errors } = await draftState(service, app.id);
        return errors.length > 0 ? `The app is shown, but fails:\n${errors.join("\n")}` : null;
      },
    }),
    list: action({
      about: "all that are open",
      isOnDevice: true,
      onlyReads: () => true,
      input: {},
    }),
    activate: action({ about: "brings one to the front", isOnDevice: true, input: { tabId } }),
    close: action({ about: "closes one", isOnDevice: true, input: { tabId } }),
    screenshot: action({
      about: "a picture of one. Web pages are photographed by the tool `browser`, and listed there",
      permission: "take pictures of your open tabs",
      isOnDevice: true,
      onlyReads: () => true,
      input: { tabId },
    }),
  },
};

/** What stands on the tab that is opened. */
function titleOf({ type, ...ids }: JsonRecord, call: CallContext): string | null | undefined {
  const { rows } = call.service;
  switch (type) {
    case "agent":
      return rows.read("agents", String(ids.agentId))?.name;
    case "app":
      return rows.read("drive_items", String(ids.appId))?.name;
    case "browser":
      return ownPage(ids, call)?.title;
    case "file":
      return posix.basename(String(ids.filePath));
    case "thread":
      return rows.read("threads", String(ids.threadId))?.title;
    default:
      return null;
  }
}
