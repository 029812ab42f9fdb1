import { join, resolve, sep } from "node:path";
import { clearFolder } from "../../files/clear-folder.ts";
import type { KeptProgram } from "../../kept-program.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal } from "../../refusal.ts";
import type { ComputerLine } from "../computer-line.ts";
import { computersAreOff } from "../reach.ts";
import { computerProgram } from "./computer-program.ts";
import { officeId } from "./office.ts";

/** The first pages come before the programs. */
const startDelayMs = 3000;

/** A program that has just been started is waited for, and a busy machine needs many seconds for that. */
const patienceMs = 60_000;

type Parts = Pick<
  ServiceParts,
  | "clock"
  | "computerScript"
  | "computers"
  | "connectedComputers"
  | "containers"
  | "database"
  | "dataFolder"
  | "desktop"
  | "machineTokens"
  | "settings"
>;

/**
 * The computers whose programs the service starts and ends: the sample computer, and those of the cloud. Each space
 * that one is in has a folder of its own there.
 */
export class HostedComputers {
  private readonly programs = new Map<string, KeptProgram>();
  private cancelStart = () => {};

  constructor(private readonly parts: Parts) {}

  /** Each goes on as it was when the service ended. */
  start(): void {
    const { clock, computers, database } = this.parts;
    const ids = database.all("SELECT id FROM hosted_computers").map(({ id }) => String(id));
    const known = ids.filter((id) => computers.read(id));
    for (const id of known) {
      computers.write(id, { connection_state: this.isOn(id) ? "online" : "offline" });
    }
    this.cancelStart = clock.after(startDelayMs, () => {
      for (const id of known) if (this.isOn(id)) this.programOf(id)?.switchOn();
    });
  }

  close(): void {
    this.cancelStart();
    for (const program of this.programs.values()) void program.switchOff();
  }

  has(computerId: string): boolean {
    const sql = "SELECT 1 FROM hosted_computers WHERE id = ?";
    return this.parts.database.all(sql, [computerId]).length > 0;
  }

  /** Whether its program is to run. */
  isOn(computerId: string): boolean {
    const { database, settings } = this.parts;
    const sql = "SELECT 1 FROM switched_off_computers WHERE id = ?";
    return settings.computers !== "off" && database.all(sql, [computerId]).length === 0;
  }

  add(computerId: string): void {
    this.parts.database.run("INSERT INTO hosted_computers VALUES (?)", [computerId]);
  }

  /** Its program is to run from now on, or no longer. `follow` sees to that. */
  note(computerId: string, isOn: boolean): void {
    const sql = isOn
      ? "DELETE FROM switched_off_computers WHERE id = ?"
      : "INSERT OR IGNORE INTO switched_off_computers VALUES (?)";
    this.parts.database.run(sql, [computerId]);
  }

  /** Starts or ends the program, as is noted, without a wait for either. */
  follow(computerId: string): void {
    const { connectedComputers } = this.parts;
    if (this.isOn(computerId)) {
      this.programOf(computerId)?.switchOn();
      return;
    }
    void this.programs.get(computerId)?.switchOff();
    const line = connectedComputers.find(computerId);
    if (line) connectedComputers.remove(line);
  }

  /** Settles once it is online. One that does not get there is switched off again. */
  async switchOn(computerId: string): Promise<void> {
    const { computers, connectedComputers, settings } = this.parts;
    if (settings.computers === "off") throw new Refusal(403, computersAreOff);
    // It may have been deleted while this had to wait.
    if (!computers.read(computerId)) throw new Refusal(404, "This computer is no longer there.");
    this.note(computerId, true);
    this.follow(computerId);
    if (!this.programOf(computerId)) {
      computers.write(computerId, { connection_state: "online" });
    } else if (!(await connectedComputers.waitFor(computerId, patienceMs))) {
      await this.switchOff(computerId);
      throw new Refusal(504, "The computer did not start.");
    }
  }

  /** Settles once nothing of its program runs any more. */
  async switchOff(computerId: string): Promise<void> {
    this.note(computerId, false);
    this.follow(computerId);
    const { computers } = this.parts;
    const hasApp = computers.read(computerId)?.app_lifecycle_state;
    computers.write(computerId, {
      connection_state: "offline",
      ...(hasApp && { app_lifecycle_state: "closed" }),
    });
    await this.programs.get(computerId)?.switchOff();
  }

  /** With its disk. */
  async remove(computerId: string): Promise<void> {
    const { containers, database } = this.parts;
    await this.switchOff(computerId);
    this.programs.delete(computerId);
    await clearFolder(containers.computerHome(computerId));
    database.run("DELETE FROM hosted_computers WHERE id = ?", [computerId]);
    database.run("DELETE FROM switched_off_computers WHERE id = ?", [computerId]);
  }

  /** The connection to any computer. The program of a hosted one is started if it has to be. */
  async reach(computerId: string): Promise<ComputerLine | undefined> {
    const { connectedComputers } = this.parts;
    const line = connectedComputers.find(computerId);
    if (line || !this.has(computerId) || !this.isOn(computerId)) return line;
    const program = this.programOf(computerId);
    if (!program) return undefined;
    program.switchOn();
    return connectedComputers.waitFor(computerId, patienceMs);
  }

  /**
   * What a space asks of one, as its program understands that. A space begins in its own folder, which is also the
   * root of the paths that its members name.
   */
  paramsFor(
    computerId: string,
    spaceId: string,
    method: string,
    params: Record<string, unknown>,
  ): Record<string, unknown> {
    const folder = this.parts.containers.computerFolder(computerId, spaceId);
    const cwd = resolve(folder, withHome(folder, String(params.cwd ?? "")));
    if (method === "terminal.spawn") return { ...params, cwd };
    if (method === "process.exec") {
      return { ...params, cwd, env: { HOME: folder, ...(params.env as object | undefined) } };
    }
    const placed = ["filePath", "dirPath", "rootPath"]
      .filter((name) => typeof params[name] === "string")
      .map((name) => [name, placeIn(folder, String(params[name]))]);
    return { ...params, ...Object.fromEntries(placed) };
  }

  /** Null where the service has no program for computers. */
  private programOf(computerId: string): KeptProgram | null {
    const { clock, computerScript: script, machineTokens, settings } = this.parts;
    if (!script) return null;
    const known = this.programs.get(computerId);
    if (known) return known;
    const start = { script, serviceUrl: settings.url, computerId, ...this.placesOf(computerId) };
    const program = computerProgram(start, machineTokens, clock);
    this.programs.set(computerId, program);
    return program;
  }

  /** A computer of the cloud is its space's own, and so is its home. */
  private placesOf(computerId: string) {
    const { containers, database, dataFolder, desktop } = this.parts;
    const disk = containers.computerHome(computerId);
    const stateFolder = join(disk, ".computer");
    if (computerId === officeId) return { home: disk, stateFolder, app: null };
    const sql = `SELECT space_id FROM computer_space_memberships WHERE computer_id = ?
      ORDER BY created_at LIMIT 1`;
    const spaceId = String(database.all(sql, [computerId])[0]?.space_id);
    const home = containers.computerFolder(computerId, spaceId);
    const SERVICE_DATA = resolve(dataFolder);
    return { home, stateFolder, app: desktop ? { script: desktop.script, SERVICE_DATA } : null };
  }
}

/** A path that a command has printed is one already. */
function placeIn(folder: string, path: string): string {
  if (`${path}${sep}`.startsWith(folder + sep)) return resolve(path);
  return join(folder, resolve("/", withHome("", path)));
}

function withHome(home: string, path: string): string {
  return path.replace(/^~(?=\/|$)/, home);
}
