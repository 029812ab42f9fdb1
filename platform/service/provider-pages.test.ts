import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test } from "vitest";
import { Tokens } from "./auth/tokens.ts";
import { registerDevice } from "./computers/testing.ts";
import type { Database } from "./database.ts";
import { sendAway, signInAsMember } from "./spaces/testing.ts";
import { signIn, type TestUser } from "./sync/testing.ts";
import { ask } from "./test-requests.ts";
import { startTestService } from "./testing.ts";

const installationId = randomUUID();

/** How each page is asked for, and where the answer names it. */
test.for([
  ["GET git/github/install-url", null],
  ["POST connections/installations/notes/start", { installationId }],
  ["POST messaging/slack/start", {}],
  ["POST browsers/extension/connect", { browser: "Brave" }],
] as const)(
  "the page of %s adds something for a member alone, and for an hour",
  async ([route, body]) => {
    const service = await startTestService({ timers: "manual" });
    onTestFinished(service.close);
    const anna = await signIn(service.url, "anna");
    const ben = await signInAsMember(service, anna, "ben");
    const definition = JSON.stringify({ setup: { type: "page" } });
    service.writeRow("apps", "notes", { source: '{"type":"system"}', title: "Notes", definition });
    const { id: computerId } = await registerDevice(service.url, anna);

    const askFor = (token: string) => {
      const path = route.replace(" ", ` /spaces/${anna.spaceId}/`);
      return ask(service.url, path, body && { ...body, computerId }, token);
    };
    const open = async ({ token }: TestUser): Promise<string> => {
      const { url, session } = (await askFor(token)).body;
      return url ?? `${service.url}/extension-pair?token=${session.id}`;
    };
    const press = (page: string) => {
      const form = new URLSearchParams({ account: "acme", name: "acme" });
      return fetch(page, { method: "POST", body: form, redirect: "manual" });
    };
    const added = () =>
      service.select(`SELECT id FROM secrets UNION SELECT id FROM messaging_agent_accounts
      UNION SELECT id FROM browser_profiles WHERE control_connection_state = 'connected'`);

    // An agent works with the token of its computer.
    const tokens = new Tokens({ all: service.select } as unknown as Database, service.clock, 900);
    expect((await askFor(await tokens.sign(computerId))).status).toBe(403);
    const bens = await open(ben);
    await sendAway(service, anna, ben);
    await press(bens);
    const late = await open(anna);
    service.clock.advance(3_600_000);
    await press(late);
    expect(added()).toEqual([]);
    await press(await open(await signIn(service.url, "anna")));
    expect(added()).toHaveLength(1);
  },
);
