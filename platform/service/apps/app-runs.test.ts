import { expect, test } from "vitest";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

const dayMs = 86_400_000;

test("runs go a week after their end, but for the newest ten of each part, and clients never get what they wrote", async ({
  onTestFinished,
}) => {
  const service = await startTestService({ timers: "manual" });
  onTestFinished(() => service.close());
  const anna = await signIn(service.url, "anna");
  const app = { space_id: anna.spaceId, drive_item_id: "app" };
  service.writeRow("drive_items", "app", { space_id: anna.spaceId, type: "app" });
  const now = service.clock.time;
  const write = (part: string, count: number, ageDays: number) => {
    for (let number = 0; number < count; number++) {
      const finished_at = now - ageDays * dayMs - number;
      service.writeRow("process_runs", `${part} ${ageDays} ${number}`, {
        ...app,
        fly_machine_id: part,
        started_at: finished_at - 1,
        finished_at,
        status: "success",
        // As older services have stored it.
        output: JSON.stringify([{ timestamp: now, message: part, stream: "stdout" }]),
      });
    }
  };
  for (const name of ["Often", "Seldom"]) {
    const part = { component_name: name, component_type: "process", mode: "preview" };
    service.writeRow("app_runtimes", name, { ...app, ...part });
  }
  write("Often", 12, 6);
  write("Often", 300, 8);
  write("Seldom", 12, 30);
  service.writeRow("process_runs", "endless", { ...app, fly_machine_id: "Often", started_at: 1 });
  service.clock.advance(120_000);

  const left =
    "SELECT fly_machine_id AS part, count(*) AS runs, count(output) AS sent FROM process_runs GROUP BY 1";
  expect(service.select(left)).toEqual([
    { part: "Often", runs: 13, sent: 0 },
    { part: "Seldom", runs: 10, sent: 0 },
  ]);
  expect(service.select("SELECT count(*) AS count FROM run_outputs")).toEqual([{ count: 22 }]);

  const get = (path: string) => ask(service.url, `GET /apps/app/${path}`, null, anna.token);
  const { runs } = (await get("process/runs?process=Seldom")).body;
  expect(runs.map(({ id }: { id: string }) => id)).toEqual(
    Array.from({ length: 10 }, (_, number) => `Seldom 30 ${number}`),
  );
  const headers = { Authorization: `Bearer ${anna.token}` };
  const log = await fetch(`${service.url}/apps/app/logs/${runs[0].id}`, { headers });
  expect(await log.text()).toContain('"message":"Seldom"');
});
