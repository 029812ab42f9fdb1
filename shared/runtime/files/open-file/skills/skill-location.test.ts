/*
 * Checks that a registered skill is placed under the drive, and any other under the app that holds
 * it.
 */
import { expect, test } from "vitest";
import { testRuntime } from "../../../testing.ts";
import { FileContent } from "../file-content.ts";
import { skillLocation } from "./skill-location.ts";

const registered = { container_drive_item_id: "box", file_path: "skills/digest/SKILL.md" };

test.each([
  ["Site", [], { id: "box", name: "Site", iconUrl: null }],
  ["Drive", [registered], null],
])("a skill lies in %s", (label, skillRows, app) => {
  // The config below names no container, so "Site" can only come from this map of names.
  const data = {
    isRead: true,
    skillRows,
    driveItemNameMap: new Map([["box", "Site"]]),
    driveItemIconMap: new Map(),
  };
  const runtime = testRuntime({ drive: { data } as object });
  const content = new FileContent(
    { spaceId: "a", containerId: "box", filePath: "skills/digest/SKILL.md" },
    runtime,
  );
  const location = skillLocation(content, runtime.drive.data);
  // Only the first segment differs between the cases; the path within the container stays whole in
  // both.
  expect(location?.segments.map((segment) => segment.label)).toEqual([
    label,
    "skills",
    "digest",
    "SKILL.md",
  ]);
  expect(location?.app).toEqual(app);
});
