import { expect, onTestFinished, test } from "vitest";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

test("a live session shows a page of another origin until it is ended", async () => {
  const { url, close } = await startTestService();
  onTestFinished(close);
  const { spaceId, token } = await signIn(url, "anna");
  const sessions = `/spaces/${spaceId}/computers/office/live-sessions`;
  const { body: session } = await ask(url, `POST ${sessions}`, {}, token);
  const askAbout = (method: string) =>
    ask(url, `${method} ${sessions}/${session.sessionId}`, null, token);

  expect((await askAbout("GET")).body).toEqual({ ...session, protocol: "iframe" });
  const { origin, pathname } = new URL(session.url);
  const page = await fetch(url + pathname, { headers: { Origin: origin } });
  expect([page.status, page.headers.get("Access-Control-Allow-Origin")]).toEqual([200, null]);
  await askAbout("DELETE");
  expect((await askAbout("GET")).status).toBe(404);
});

test("a computer that the space does not have gets no live session", async () => {
  const { url, close } = await startTestService();
  onTestFinished(close);
  const { spaceId, token } = await signIn(url, "anna");
  const sessions = `/spaces/${spaceId}/computers/removed/live-sessions`;
  expect(await ask(url, `POST ${sessions}`, {}, token)).toMatchObject({
    status: 404,
    body: { error: "There is no such computer in this space." },
  });
});
