import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

test("a skill that a shell makes is listed, whether its folder or its file is found first", async () => {
  const service = await startTestService();
  onTestFinished(() => service.close());
  const { spaceId, token } = await signIn(service.url, "anna");
  const [{ folder }] = (await ask(service.url, "GET /dev/drive")).body;
  const make = (name: string) => mkdirSync(join(folder, "skills", name), { recursive: true });
  const fill = (name: string) =>
    writeFileSync(join(folder, "skills", name, "SKILL.md"), `---\nname: ${name}\n---\n`);
  const listed = (...names: string[]) =>
    vi.waitFor(() => {
      const rows = service.select("SELECT name FROM skills ORDER BY name");
      expect(rows.map(({ name }) => name)).toEqual(names);
    }, 5000);

  make("before");
  fill("before");
  const page = await fetch(`${service.url}/spaces/${spaceId}/broadcast/subscribe?token=${token}`);
  await listed("before");
  make("late");
  make("whole");
  fill("whole");
  await listed("before", "whole");
  fill("late");
  await listed("before", "late", "whole");
  await page.body?.cancel();
});
