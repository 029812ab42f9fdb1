/*
 * Checks when an idle program quits and what it cleans up on the way. idleShell opens a window,
 * starts the time-out and returns the host, whose clock the tests move by hand, so no real time
 * passes. An exit shows as a call of onExit. The daemon test also puts a script in place of
 * launchctl and reads back the calls it logged.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { servingShell } from "../testing.ts";
import { setupE2EIdleTimeout } from "./idle-timeout.ts";

function idleShell(timeout: string, variables = {}, platform = "linux") {
  const said = vi.spyOn(console, "info").mockReturnValue();
  onTestFinished(() => said.mockRestore());
  const onExit = vi.fn();
  const given = { ELECTRON_IDLE_TIMEOUT: timeout, ...variables };
  const serving = servingShell({ onExit, platform, variables: given });
  const { page } = serving.shell.openWindow().window;
  setupE2EIdleTimeout(serving.shell);
  return { ...serving, onExit, transport: serving.host.transportOf(page) };
}

test("ends the program that nobody drives any more", () => {
  const { host, onExit, transport } = idleShell("1500 ms");
  const deadlines: unknown[] = [];
  // Set after the time-out has started, so the first deadline is not recorded, only the one from
  // the heartbeat.
  host.answers.script = (_, code) => deadlines.push(code);
  host.clock.advance(1000);
  transport.message("e2e:heartbeat");
  expect(deadlines).toEqual([`window.__TOVANE_IDLE_DEADLINE__ = ${host.clock.now + 1500}`]);
  // The clock now stands 2499 ms after the start. The first timer would have fired at 1500, so the
  // heartbeat must have cancelled it.
  host.clock.advance(1499);
  expect(onExit).not.toHaveBeenCalled();
  host.clock.advance(1);
  expect(onExit).toHaveBeenCalledWith(0);
});

test.each(["", "0", "-5", "soon"])("an idle time-out of '%s' is none", (timeout) => {
  const { host, onExit } = idleShell(timeout);
  host.clock.advance(1e9);
  expect(onExit).not.toHaveBeenCalled();
});

test("takes along the daemon that the run has installed for itself, and no other", () => {
  for (const [managedBy, label] of [
    ["E2E Run#7", "app.tovane.local-daemon.e2e-run-7"],
    ["ci-run", "app.tovane.local-daemon.ci-run"],
  ] as const) {
    const variables = { TOVANE_E2E: "1", TOVANE_DAEMON_MANAGED_BY: managedBy };
    const { host, onExit } = idleShell("10", variables, "darwin");
    const home = host.app.getPath("home");
    const agents = join(home, "Library/LaunchAgents");
    mkdirSync(agents, { recursive: true });
    const agent = join(agents, `${label}.plist`);
    writeFileSync(agent, "");
    const log = join(home, "calls");
    // Created empty, so that it can be read even when launchctl is not called.
    writeFileSync(log, "");
    writeFileSync(join(home, "launchctl"), `#!/bin/sh\necho "$@" >> "${log}"\n`);
    chmodSync(join(home, "launchctl"), 0o755);
    // The stub must last until the clock has advanced, as the clean-up looks launchctl up by PATH
    // during the quit.
    vi.stubEnv("PATH", `${home}:${process.env.PATH}`);
    host.clock.advance(10);
    vi.unstubAllEnvs();
    expect(onExit).toHaveBeenCalled();
    const isOurs = managedBy.startsWith("E2E");
    expect(existsSync(agent)).toBe(!isOurs);
    const calls = isOurs ? `bootout gui/${process.getuid?.()}/${label}\nunload -w ${agent}\n` : "";
    expect(readFileSync(log, "utf8")).toBe(calls);
  }
});
