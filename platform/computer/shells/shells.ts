import { randomUUID } from "node:crypto";
import { stat } from "node:fs/promises";
import { basename } from "node:path";
import { z } from "zod";
import { type Caller, type Methods, method } from "../calls.ts";
import type { Places } from "../places.ts";
import { isProgram } from "../report.ts";
import type { Environment } from "./environment.ts";
import type { KeptScreens } from "./kept-screens.ts";
import { Screen } from "./screen.ts";
import { themeColors } from "./screen-colors.ts";
import { Shell } from "./shell.ts";
import { profileOptions } from "./user-environment.ts";

const keepMs = 15_000;

const size = { cols: 80, rows: 24 };

const ofSession = z.object({ sessionId: z.string() });
const input = ofSession.extend({
  data: z.string(),
  from: z.string().optional(),
  count: z.number().optional(),
});
const colors = z
  .array(z.string().regex(/^#[\da-f]{6}$/i))
  .length(themeColors)
  .optional();
const sideLength = z.int().min(1).max(10_000);
const spawnParams = z.object({
  sessionId: z.string().min(1).optional(),
  cwd: z.string().optional(),
  name: z.string().optional(),
  shell: z.string().optional(),
  command: z.string().optional(),
  env: z.record(z.string(), z.string()).optional(),
});

/** All shells of this computer, whoever has begun them. */
export class Shells {
  private readonly running = new Map<string, Shell>();
  /** Of those that are being started. */
  private readonly starting = new Map<string, Promise<Shell>>();

  private keeping: NodeJS.Timeout | undefined;

  constructor(
    private readonly places: Places,
    private readonly environment: Environment,
    private readonly keptScreens: KeptScreens,
    private readonly onChange: () => void = () => {},
    private readonly commandEnvironment = async () => environment,
  ) {}

  get list(): { id: string; name: string; cwd: string; createdAt: number }[] {
    return [...this.running.values()].map(({ id, name, cwd, createdAt }) => {
      return { id, name, cwd, createdAt };
    });
  }

  /** What runs in each; the name of a shell that waits for a command. */
  get commands(): string[] {
    return [...this.running.values()].map(({ command, name }) => command ?? name);
  }

  get areAtWork(): boolean {
    return [...this.running.values()].some(({ isAtWork }) => isAtWork);
  }

  /** The caller can't be told of any shell any more. The shells go on. */
  forget(caller: Caller) {
    for (const shell of this.running.values()) shell.leave(caller);
  }

  /** The shells end with this program. Their screens stay, and what they show then is written at once. */
  readonly keepScreens = () => {
    for (const [id, shell] of this.running) this.keptScreens.write(id, shell.news);
  };

  methods(): Methods {
    return {
      "terminal.spawn": method(spawnParams, async (params, { caller }) => {
        const { sessionId = randomUUID() } = params;
        try {
          const known = this.running.get(sessionId) ?? this.starting.get(sessionId);
          const shell = await (known ?? this.start(sessionId, params));
          const follower = shell.follow(caller);
          const { createdAt } = shell;
          const data = known && [await follower.attach()];
          return { success: true, sessionId, createdAt, data };
        } catch (error) {
          return { success: false, error: (error as Error).message };
        }
      }),

      "terminal.attach": method(ofSession, async ({ sessionId }, { caller }) => {
        const shell = this.running.get(sessionId);
        if (!shell) return { success: false, error: "The terminal has ended." };
        return { success: true, data: [await shell.follow(caller).attach()] };
      }),

      "terminal.detach": method(ofSession, ({ sessionId }, { caller }) => {
        return this.change(sessionId, (shell) => shell.follow(caller).pause());
      }),

      "terminal.taken": method(ofSession.extend({ at: z.number() }), (params, { caller }) => {
        return this.change(params.sessionId, (shell) => shell.follow(caller).noteTaken(params.at));
      }),

      "terminal.input": method(input, ({ sessionId, data, from, count }) => {
        return this.change(sessionId, (shell) => shell.write(data, { from, count }));
      }),

      "terminal.resize": method(
        ofSession.extend({ cols: sideLength, rows: sideLength, colors }),
        ({ sessionId, ...view }) => this.change(sessionId, (shell) => shell.adapt(view)),
      ),

      "terminal.kill": method(ofSession, ({ sessionId }) => {
        return this.change(sessionId, (shell) => shell.kill());
      }),

      "terminal.list": method(z.object({}), () => this.list),
    };
  }

  private change(sessionId: string, act: (shell: Shell) => void) {
    const shell = this.running.get(sessionId);
    if (shell) act(shell);
    return { success: shell !== undefined };
  }

  private noteChange() {
    const { keepScreens, running } = this;
    if (running.size === 0) {
      clearInterval(this.keeping);
      this.keeping = undefined;
      process.off("exit", keepScreens);
    } else if (!this.keeping) {
      // This program may be killed.
      this.keeping = setInterval(keepScreens, keepMs);
      process.on("exit", keepScreens);
      void this.keptScreens.forgetOld();
    }
    this.onChange();
  }

  private start(id: string, params: z.infer<typeof spawnParams>): Promise<Shell> {
    const starting = this.run(id, params).finally(() => this.starting.delete(id));
    this.starting.set(id, starting);
    return starting;
  }

  private async run(
    id: string,
    { cwd = "", shell, name, command, env }: z.infer<typeof spawnParams>,
  ): Promise<Shell> {
    const folder = this.places.resolve(cwd);
    const stats = await stat(folder).catch(() => null);
    if (!stats?.isDirectory()) throw new Error(`There is no folder "${cwd}".`);
    const { SHELL, PATH = "" } = this.environment;
    // Who asks knows only the system, and not which shells it has.
    const shells = [shell, SHELL, "/bin/sh"];
    const program = shells.find((name) => name && isProgram(name, PATH));
    if (!program) throw new Error("This computer has no shell.");

    const { spawn } = await import("@lydell/node-pty");
    const environment = command ? await this.commandEnvironment() : this.environment;
    // From here on nothing may wait: a command can end before anybody follows it.
    const keptScreen = await this.keptScreens.read(id);
    // The profile of macOS would put the system's programs before the user's own again.
    const profile = environment === this.environment ? profileOptions() : [];
    const options = command ? [...profile, "-c", command] : profile;
    const process = spawn(program, options, {
      ...size,
      name: "xterm-256color",
      cwd: folder,
      env: { LANG: "C.UTF-8", COLORTERM: "truecolor", ...environment, ...env },
    });
    const started = new Shell(
      id,
      name || basename(program),
      folder,
      command !== undefined,
      process,
      Screen.create(size, (answer) => process.write(answer)),
      () => {
        this.running.delete(id);
        this.keptScreens.forget(id);
        this.noteChange();
      },
    );
    if (keptScreen) started.beginBelow(keptScreen);
    this.running.set(id, started);
    this.noteChange();
    return started;
  }
}
