import { stat } from "node:fs/promises";
import { z } from "zod";
import { runProcess } from "#shared/device/run-process.ts";
import { type Methods, method } from "../calls.ts";
import type { Places } from "../places.ts";
import type { Environment } from "./environment.ts";

const maxStreamBytes = 2 ** 20;

const command = z.object({
  cmd: z.string(),
  cwd: z.string().optional(),
  timeout: z.int().min(1).max(3_600_000).default(30_000),
  env: z.record(z.string(), z.string()).optional(),
});

export function commandMethods(
  places: Places,
  readEnvironment: () => Promise<Environment>,
): Methods {
  return {
    "process.exec": method(command, async ({ cmd, cwd = "", timeout, env }, { signal }) => {
      const folder = places.resolve(cwd);
      const stats = await stat(folder).catch(() => null);
      if (!stats?.isDirectory()) throw new Error(`There is no folder "${cwd}".`);
      const { timedOut, ...result } = await runProcess("/bin/sh", ["-c", cmd], {
        cwd: folder,
        env: { ...(await readEnvironment()), ...env },
        timeoutMs: timeout,
        maxBytes: maxStreamBytes,
        signal,
      });
      if (timedOut) throw new Error(`The command took longer than ${timeout / 1000} s.`);
      return result;
    }),
  };
}
