import { build, type Rolldown } from "vite";
import { pagesConfig } from "../../../scripts/pages.ts";

/** The files of a module that runs in a page of the program; the module itself is the first. */
export async function buildPageScript(input: string, output?: Rolldown.OutputOptions) {
  const built = (await build({
    ...pagesConfig(),
    base: "/bench/",
    logLevel: "error",
    build: { write: false, target: "es2022", rolldownOptions: { input, output } },
  })) as Rolldown.RolldownOutput;
  return built.output;
}
