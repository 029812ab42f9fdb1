import { readFileSync } from "node:fs";
import { BaseSequencer, type TestSpecification } from "vitest/node";

/**
 * Begins with the tests that start programs, which last longest. Those that need a document come last and together: a
 * worker that goes from one kind to the other begins anew, and loads all modules again.
 */
export class TestOrder extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const kindOf = ({ moduleId }: TestSpecification) => {
      if (readFileSync(moduleId, "utf8").startsWith("// @vitest-environment")) return 2;
      return moduleId.includes("/platform/") ? 0 : 1;
    };
    const kinds = new Map(files.map((file) => [file, kindOf(file)]));
    const sorted = await super.sort(files);
    return [0, 1, 2].flatMap((kind) => sorted.filter((file) => kinds.get(file) === kind));
  }
}
