import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import type { DesktopProgram } from "../desktop-program.ts";
import { apiTokenOf, type TestAccount } from "./sign-in.ts";
import { emptyThread, send } from "./thread-pane.ts";

const path = "components/board/main.ts";

/** Leads to the app of `askForApp`. */
export const appLink = (page: Page) => page.getByRole("link", { name: "collects good ideas" });

/** Has the agent make an app, and answers its id. */
export async function askForApp(page: Page): Promise<string> {
  await send(page, "Create an app for me that collects good ideas");
  return (await appLink(page).getAttribute("href"))?.split("/").at(-1) ?? "";
}

/** Starts the program with an app of the agent's in its work area. */
export async function startWithApp(desktop: DesktopProgram) {
  await desktop.storeAccount();
  const page = await desktop.start();
  await emptyThread(page).waitFor();
  await askForApp(page);
  await appLink(page).click();
  return { page, app: await desktop.view() };
}

/** Has the agent make an app, and changes the code of its page as the agent does. */
export async function makeApp(page: Page, account: TestAccount) {
  const { spaceId, url } = account;
  const appId = await askForApp(page);
  const token = await apiTokenOf(account);
  const file = await fetch(`${url}/spaces/${spaceId}/fs/${appId}/${path}`, {
    headers: { Authorization: `Bearer ${token}` },
  });
  const source = await file.text();
  const write = (content: string) =>
    ask(url, `POST /spaces/${spaceId}/containers/${appId}/write`, { path, content }, token);
  return { appId, source, write };
}
