import { AsyncLocalStorage } from "node:async_hooks";
import { Refusal } from "../refusal.ts";

const obstacles = new AsyncLocalStorage<string | null>();

/** Does what somebody has asked for who may not reach computers, or may when there is no obstacle. */
export function workFor<Result>(obstacle: string | null, work: () => Result): Result {
  return obstacles.run(obstacle, work);
}

/**
 * Why whoever is being served may not reach computers. It also holds for what goes on after the answer, such as a turn
 * of the agent. What the service does by itself meets none.
 */
export function obstacleToCaller(): string | null {
  return obstacles.getStore() ?? null;
}

/** Whether it has been found out who is being served. */
export function hasKnownCaller(): boolean {
  return obstacles.getStore() !== undefined;
}

/** For what somebody has asked of a computer. */
export function requireReach(): void {
  const obstacle = obstacleToCaller();
  if (obstacle) throw new Refusal(403, obstacle);
}
