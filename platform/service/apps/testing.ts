import { once } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import { get, type IncomingMessage } from "node:http";
import { join } from "node:path";
import type { TestContext } from "vitest";
import { TestThread } from "../conversation/testing.ts";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService, type TestServiceOptions } from "../testing.ts";

/** A member of a space with a cloud computer, and an app that the agent has made there. */
export async function startWithApp(
  { onTestFinished }: Pick<TestContext, "onTestFinished">,
  options: TestServiceOptions,
) {
  let service = await startTestService(options);
  onTestFinished(() => service.close());
  const anna = await signIn(service.url, "anna");
  const makeApp = async (message = "Create an app for me that collects good ideas") => {
    const line = await (await new TestThread(service, anna).post(message)).read();
    const [, name, id = ""] = /\[(.*?)\]\(tovane:\/\/app\/(.*?)\)/.exec(line.text) ?? [];
    return { id, name };
  };
  const app = await makeApp();
  const item = () => service.select("SELECT * FROM drive_items WHERE id = ?", [app.id])[0];
  const rowOf = (name: string, id = app.id) =>
    service.select("SELECT * FROM app_runtimes WHERE drive_item_id = ? AND component_name = ?", [
      id,
      name,
    ])[0];
  const fileAt = (path: string) => join(String(item()?.checkout_path), path);
  return {
    anna,
    app,
    item,
    makeApp,
    rowOf,
    service,
    select: (sql: string, values: string[] = []) => service.select(sql, values),
    url: () => service.url,
    async restart() {
      await service.close();
      service = await startTestService(options);
      // Programs start once the first pages had their time.
      service.clock.advance(3000);
    },
    ask: (route: string, body: object | null = null) => {
      return ask(service.url, route.replace(":app", app.id), body, anna.token);
    },
    edit: (path: string, from: string | RegExp, to: string) => {
      writeFileSync(fileAt(path), readFileSync(fileAt(path), "utf8").replace(from, to));
    },
    async cookie() {
      const access = `POST /apps/${app.id}/components/Board/preview-access`;
      const { token } = (await ask(service.url, access, null, anna.token)).body;
      const headers = { Host: `board-${app.id}.localhost` };
      const url = `${service.url}/?tovane_preview_token=${token}`;
      const [answer] = await once(get(url, { headers }), "response");
      return String(answer.headers["set-cookie"]);
    },
    /** As the client reads it, up to a line that says this. */
    async readLog(source: unknown, end: string, follow = false) {
      const url = `${service.url}/apps/${app.id}/logs/${source}?follow=${follow}`;
      const answer = await fetch(url, { headers: { Authorization: `Bearer ${anna.token}` } });
      let read = "";
      for await (const chunk of answer.body ?? []) {
        read += Buffer.from(chunk).toString();
        if (read.includes(end)) break;
      }
      return read.match(/(?<="message":").*?(?=",)/g) ?? [];
    },
    start: (id = app.id) =>
      ask(service.url, `POST /spaces/${anna.spaceId}/apps/${id}/start`, null, anna.token),
    stateOf: (name: string, id?: string) => rowOf(name, id)?.observed_state,
    async open(path: string, cookie = "", componentName = "board", more = {}) {
      const headers = { Host: `${componentName}-${app.id}.localhost`, Cookie: cookie, ...more };
      const [answer] = (await once(get(service.url + path, { headers }), "response")) as [
        IncomingMessage,
      ];
      return answer;
    },
  };
}
