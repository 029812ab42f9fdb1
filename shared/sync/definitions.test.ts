import { expect, test } from "vitest";
import { SYNC_DEFINITIONS, syncDefinitionByStream } from "./definitions.ts";
import { sentColumns, syncStreams } from "./streams.ts";

test.each(SYNC_DEFINITIONS)("$id has streams that fit its mode and parameters", (definition) => {
  const { mode, params = [], streams: heads } = definition;
  const streams = syncStreams.filter(({ name }) => heads.some((head) => head.name === name));
  expect(streams).toHaveLength(heads.length);
  for (const { name, autoSubscribe, priority, queries, tablePolicies } of streams) {
    expect(autoSubscribe ?? false).toBe(mode === "auto");
    if (mode === "onDemand") {
      expect(priority).toBeGreaterThan(1);
      expect(syncDefinitionByStream(name)).toBe(definition);
    }
    const text = queries.map(({ sql }) => sql).join();
    expect(new Set(text.match(/(?<=parameter\(')\w+/g))).toEqual(new Set(params));
    expect(queries.map(({ sql }) => /FROM (\w+)/.exec(sql)?.[1])).toEqual(
      tablePolicies.map(({ table }) => table),
    );
  }
});

test("a column is sent when any stream of its table sends it", () => {
  expect(sentColumns("threads")).toContain("error_text");
  expect(sentColumns("deploy_jobs")).toContain("status");
  expect(sentColumns("deploy_jobs")).not.toContain("logs");
  expect(sentColumns("fs_entries").size).toBe(0);
});
