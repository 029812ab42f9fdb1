import { parseJson, recordOf } from "../../json.ts";

/** Whether repositories can be cloned onto a computer with this `config`. */
export function canCloneGit(config: unknown): boolean {
  const { canHostRepos, canRunProcesses, git } = recordOf(parseJson(config));
  return (recordOf(git).clone ?? canHostRepos ?? canRunProcesses) === true;
}

/** Whether a computer with this `config` can be started from here. */
export function canWakeComputer(config: unknown): boolean {
  return recordOf(recordOf(parseJson(config)).lifecycle).canWake === true;
}
