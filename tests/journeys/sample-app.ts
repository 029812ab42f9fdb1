/*
 * Gets an app made by sending a request in the conversation, then reads the app's id from the link
 * in the reply and its source from the service. The caller receives the id, the source and a
 * function that writes new source with the same token.
 */
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import type { TestAccount } from "./sign-in.ts";
import { send } from "./thread-pane.ts";

const page = "components/board/main.ts";

/** Has the agent make an app, and changes the code of its page as the agent does. */
export async function makeApp(window: Page, { sessionToken, spaceId, url }: TestAccount) {
  await send(window, "Create an app for me that collects good ideas");
  const link = window.getByRole("link", { name: "collects good ideas" });
  // A link such as "/app/ab-12" gives "ab-12"; without a match the id is empty.
  const [, appId = ""] = /app\/([\w-]+)/.exec((await link.getAttribute("href")) ?? "") ?? [];
  const { token } = (await ask(url, "GET /auth/token", null, sessionToken)).body;
  const file = await fetch(`${url}/spaces/${spaceId}/fs/${appId}/${page}`, {
    headers: { Authorization: `Bearer ${token}` },
  });
  const source = await file.text();
  const write = (content: string) =>
    ask(url, `POST /spaces/${spaceId}/containers/${appId}/write`, { path: page, content }, token);
  return { appId, source, write };
}
