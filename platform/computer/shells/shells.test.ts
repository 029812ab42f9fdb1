/*
 * Runs real shells in real terminals behind `Shells` and checks what its callers are told. Calls
 * go in through `answerCall`, and the events that come back build up a text in each `TestCaller`,
 * which can be drawn by an emulator of its own. So two callers are compared by the screen they
 * would show, not by the pieces in which it reached them. Output comes whenever the system
 * delivers it, so the tests mostly poll for a text or an exit code before they check the rest.
 */
import { createHash } from "node:crypto";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate as untilNextTurn } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { runProcess } from "#shared/device/run-process.ts";
import type { ComputerEvent, ComputerMethods } from "#shared/types/computer-line.ts";
import { answerCall, type Caller } from "../calls.ts";
import { Places } from "../places.ts";
import { KeptScreens } from "./kept-screens.ts";
import { Screen } from "./screen.ts";
import { Shells } from "./shells.ts";
import { withUserEnvironment } from "./user-environment.ts";

/**
 * Leaves only the names that begin with `terminal.`, so that `call` can derive the parameters and
 * the result from the method it is given.
 */
type Name = keyof ComputerMethods & `terminal.${string}`;

/** Someone who calls this computer, and the text that they would show. */
class TestCaller implements Caller {
  isBusy = false;
  text = "";
  /**
   * Counts the signs of replays too and never falls, while `text` starts anew with each replay.
   * Limits on how much was sent have to be checked here.
   */
  toldLength = 0;
  exitCode: number | null = null;

  constructor(private readonly shells: Shells) {}

  /**
   * Output is appended, but a replay is a whole drawing and replaces what came before. Appending
   * that as well would show the older lines twice.
   */
  send(event: ComputerEvent) {
    if (event.type === "terminal.output") this.text += event.data;
    if (event.type === "terminal.replay") this.text = event.data;
    if ("data" in event) this.toldLength += event.data.length;
    if (event.type === "terminal.exit") this.exitCode = event.exitCode;
  }

  /**
   * Passes itself as the caller, and a shell keeps its followers by that object, so each instance
   * is a follower of its own. Only an answer with `error` throws; a result with `success: false`
   * is returned for the test to look at.
   */
  async call<M extends Name>(method: M, params: ComputerMethods[M]["params"]) {
    const call = { type: "rpc", id: "1", method, params } as const;
    const signal = new AbortController().signal;
    const answer = await answerCall(this.shells.methods(), call, { caller: this, signal });
    if ("error" in answer) throw new Error(answer.error);
    return answer.result as ComputerMethods[M]["result"];
  }

  /** Puts what was drawn before in the place of all that was told before, as an emulator does. */
  async attach() {
    // The session is fixed, so a test that attaches this way must call its shell "a". An answer
    // without data leaves the text as it was.
    const { data } = await this.call("terminal.attach", { sessionId: "a" });
    if (data) this.text = data.join("");
  }

  screen(): Promise<string> {
    // No answer function is given, so a question from a program that is still in the text gets no
    // second answer from here.
    const screen = Screen.create({ cols: 80, rows: 24 });
    // Nothing has to wait for this write: `draw` queues an empty one behind it and draws only when
    // that is done.
    screen.write(this.text, () => {});
    return screen.draw();
  }
}

/**
 * Registers its own removal, so it has to be called while a test runs. As a default value below it
 * is evaluated anew at each start, so no two tests share kept screens unless they pass the same
 * folder.
 */
const newFolder = () => {
  const folder = mkdtempSync(join(tmpdir(), "screens-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
};

const startShells = (folder = newFolder()) => {
  const environment = { PATH: process.env.PATH ?? "", PS1: "$ ", SHELL: "/bin/sh" };
  return new Shells(new Places("/"), environment, new KeptScreens(folder));
};

test("who attaches in the midst of much output sees the same screen as who was there from the start", async () => {
  const shells = startShells();
  const [first, second, slow] = [1, 2, 3].map(() => new TestCaller(shells)) as [
    TestCaller,
    TestCaller,
    TestCaller,
  ];
  expect(await first.call("terminal.spawn", { sessionId: "a", cwd: "/tmp" })).toEqual({
    success: true,
    sessionId: "a",
    createdAt: expect.any(Number),
  });
  await slow.attach();
  slow.isBusy = true;
  // The code 3 can't be mistaken for a plain success.
  const data = "i=0; while [ $i -lt 60000 ]; do i=$((i+1)); echo line $i; done; exit 3\n";
  await first.call("terminal.input", { sessionId: "a", data });
  slow.isBusy = false;
  // What is lost on the way stays in view only when it happens near the end.
  while (second.exitCode === null) {
    // Each round throws the text away for a new drawing, so in the end it consists of one drawing
    // and the output after it. Anything lost or doubled between the two would make the screens
    // below differ.
    await second.attach();
    await untilNextTurn();
  }
  // On a busy machine the others may still have to catch up.
  const exitCodes = () => [first, second, slow].map(({ exitCode }) => exitCode);
  await expect.poll(exitCodes, { timeout: 10_000 }).toEqual([3, 3, 3]);
  expect(first.text).toContain("line 60000");
  expect(await first.screen()).toContain("line 60000");
  expect(await second.screen()).toBe(await first.screen());
  expect(await slow.screen()).toBe(await first.screen());
  expect(await first.call("terminal.list", {})).toEqual([]);
});

test("what a shell writes last is told also on a machine that is too busy to read it at once", async () => {
  const caller = new TestCaller(startShells());
  await caller.call("terminal.spawn", { sessionId: "a", cwd: "/tmp" });
  let isBusy = true;
  const work = () => {
    // Blocks for longer than the 200 ms in which the library reads on after the end. The output is
    // 28,893 bytes with its line ends, which is more than seven reads of 4 kB, so most of it would
    // be lost if it were left to those turns.
    const until = performance.now() + 250;
    while (performance.now() < until);
    if (isBusy) setImmediate(work);
  };
  // Also stops the loop when the check fails, or it would go on blocking the tests after this one.
  onTestFinished(() => {
    isBusy = false;
  });
  await caller.call("terminal.input", { sessionId: "a", data: "seq 5000; exit\n" });
  work();
  await expect.poll(() => caller.exitCode, { timeout: 10_000 }).toBe(0);
  isBusy = false;
  expect(await caller.screen()).toContain("4999\r\n5000");
});

test("a long text waits for a program that doesn't read yet, and all else goes on", async () => {
  const shells = startShells();
  const [busy, other] = [new TestCaller(shells), new TestCaller(shells)];
  // Both shells need the same folder, because the second opens the pipe that the first has made
  // there.
  const cwd = newFolder();
  // It reads on once somebody writes into the pipe.
  const command = "stty -echo; mkfifo go; echo ready; : <go; head -c 100000 | md5sum";
  await busy.call("terminal.spawn", { sessionId: "a", cwd, command });
  await expect.poll(() => busy.text).toContain("ready");
  // 10,000 lines of 9 signs with 9,999 line breaks between them are 99,999 bytes, and the break
  // added below makes the 100,000 that `head` waits for. The lines are short because a terminal
  // that reads by lines holds only a limited part of one.
  const data = Array.from({ length: 10_000 }, (_, line) => `${line}`.padStart(9, "-")).join("\n");
  for (const part of [data.slice(0, 50_000), `${data.slice(50_000)}\n`]) {
    await busy.call("terminal.input", { sessionId: "a", data: part });
  }
  await other.call("terminal.spawn", { sessionId: "b", cwd, command: "echo >go" });
  // The sum fits only if no byte was lost, doubled or moved, also where the two parts meet.
  const sum = createHash("md5").update(`${data}\n`).digest("hex");
  await expect.poll(() => busy.text, { timeout: 10_000 }).toContain(sum);
});

test("a shell goes on while nobody follows it, and ends when it is killed", async () => {
  const shells = startShells();
  const caller = new TestCaller(shells);
  // A client asks again after it has lost its connection.
  const both = [1, 2].map(() => caller.call("terminal.spawn", { sessionId: "a", cwd: "/tmp" }));
  await Promise.all(both);
  expect(await caller.call("terminal.list", {})).toMatchObject([{ id: "a", cwd: "/tmp" }]);
  shells.forget(caller);
  // The shell ignores the hangup that `kill` sends first, so it takes the SIGKILL after the grace
  // time to end it.
  const data = "trap '' HUP; stty size; pwd\n";
  await caller.call("terminal.resize", { sessionId: "a", cols: 120, rows: 30 });
  await caller.call("terminal.input", { sessionId: "a", data });
  const attach = () => caller.attach().then(() => caller.text);
  await expect.poll(attach).toMatch(/30 120\r\n.*\/tmp/s);
  expect(await caller.call("terminal.kill", { sessionId: "a" })).toEqual({ success: true });
  await expect.poll(() => caller.exitCode, { timeout: 10_000 }).not.toBe(null);
  expect(await caller.call("terminal.attach", { sessionId: "a" })).toMatchObject({
    success: false,
  });
});

test("during a flood a caller is told hardly more than the screen, and after it the newest 5000 lines", async () => {
  const caller = new TestCaller(startShells());
  await caller.call("terminal.spawn", { sessionId: "a", cwd: "/tmp" });
  // By the last sign a shell says that it is done.
  const data = "seq 3000000; printf '\\033]133;D\\007'; exit\n";
  await caller.call("terminal.input", { sessionId: "a", data });
  await expect.poll(() => caller.exitCode, { timeout: 28_000 }).toBe(0);
  // The numbers alone are about 25.9 million signs with their line ends, so less than a
  // twenty-fifth of them may be sent.
  expect(caller.toldLength).toBeLessThan(1_000_000);
  const lines = caller.text.split(/\r?\n/);
  const newest = lines.indexOf("3000000");
  // 3000000 - 4900 is 2995100, so a gap or a repeated line in between would show another number
  // here. A hundred lines are left as room below the 5000.
  expect(lines[newest - 4900]).toBe("2995100");
  expect(caller.text).toContain("\x1b]133;D\x07");
});

test("who comes later hears that a shell is done, but not once something else is typed there", async () => {
  const caller = new TestCaller(startShells());
  await caller.call("terminal.spawn", { sessionId: "a", cwd: "/tmp" });
  const type = (data: string) => caller.call("terminal.input", { sessionId: "a", data });
  const isDone = async () => {
    // Attaches anew each time, since only a fresh drawing tells what someone who comes now would
    // hear. The echo of the typed command doesn't count: it has a backslash and digits where the
    // mark has an escape sign.
    await caller.attach();
    return caller.text.includes("\x1b]133;D\x07");
  };
  await type("printf '\\033]133;D\\007'\n");
  await expect.poll(isDone).toBe(true);
  await type("sleep 60\n");
  // One look is enough, because typing clears the mark before the data goes to the shell.
  expect(await isDone()).toBe(false);
});

test("who takes nothing more is told nothing more, but for the end and the screen before that", async () => {
  const caller = new TestCaller(startShells());
  await caller.call("terminal.spawn", { sessionId: "a", cwd: "/tmp" });
  // Nothing later is reported as taken, so for the rest of the test this caller stays far behind.
  await caller.call("terminal.taken", { sessionId: "a", at: 1 });
  const data = "seq 100000; sleep 1; echo last; exit\n";
  await caller.call("terminal.input", { sessionId: "a", data });
  await expect.poll(() => caller.toldLength).toBeGreaterThan(100_000);
  // The `sleep` keeps the shell alive meanwhile, so that the end can't yet have brought the
  // missing lines.
  expect(caller.text).not.toContain("100000\r\n");
  await expect.poll(() => caller.exitCode, { timeout: 10_000 }).toBe(0);
  expect(caller.text).toContain("100000\r\nlast");
});

test("a program that asks its terminal is answered once, however many show it, in the colours of the last", async () => {
  const shells = startShells();
  const [first, second] = [new TestCaller(shells), new TestCaller(shells)];
  await first.call("terminal.spawn", { sessionId: "a", cwd: "/tmp" });
  await second.attach();
  for (const [caller, cols] of [
    [first, 80],
    [second, 90],
  ] as const) {
    // 19 colours are the 16 named ones, then text, background and cursor. The background has index
    // 17, so the second caller's is `#900027`. Each part is doubled in an answer, which gives the
    // `9090/0000/2727` expected below.
    const colors = Array.from({ length: 19 }, (_, index) => `#${cols}00${10 + index}`);
    await caller.call("terminal.resize", { sessionId: "a", cols, rows: 30, colors });
  }
  // The system shows what comes in.
  const data = "stty size; printf '\\033[30;9H\\033[6n\\033]11;?\\007'; sleep 1; exit\n";
  await first.call("terminal.input", { sessionId: "a", data });
  await expect.poll(() => first.exitCode, { timeout: 10_000 }).not.toBe(null);
  expect(first.text).toContain("30 90\r\n");
  // The terminal echoes an escape sign as `^[`. Exactly one match means that both questions were
  // answered, and each only once, though two callers show the shell.
  expect(first.text.match(/\^\[.*/g)).toEqual(["^[[30;9R^[]11;rgb:9090/0000/2727^[\\"]);
  expect(await second.screen()).toBe(await first.screen());
});

// The first case imitates the mark by which a shell tells its size; the seal in it is taken out of
// all that programs write. The others use the largest signed 32-bit number as a count, which would
// keep an emulator busy for very long if it were followed to the letter.
test.each([
  ["a size as only the shell itself may say it", "\\033]7055;1.5;2;\\357\\277\\277\\007"],
  ["lines without number", "\\033[2147483647L\\033[2147483647S\\033[2147483647T\\033[2147483647M"],
  ["a character without end", "a\\033[2147483647b\\033[2147483647Z"],
])("a program that prints %s changes and ends nothing", async (_, text) => {
  const caller = new TestCaller(startShells());
  await caller.call("terminal.spawn", { sessionId: "a", cwd: "/tmp" });
  // The quotes inside the word vanish when the shell runs it, so "after" can only come from the
  // output and not from the typed line.
  const data = `stty -echo; printf '${text}'; echo; echo af''ter; exit\n`;
  await caller.call("terminal.input", { sessionId: "a", data });
  await expect.poll(() => caller.exitCode).toBe(0);
  expect(await caller.screen()).toMatch(/7055;80;24;.*after/s);
});

test("names the command that each shell runs, and the shell that waits for one", async () => {
  const shells = startShells();
  const caller = new TestCaller(shells);
  for (const sessionId of ["a", "b"]) await caller.call("terminal.spawn", { sessionId });
  await caller.call("terminal.input", { sessionId: "a", data: "sleep 1000\n" });
  await expect.poll(() => shells.commands).toEqual(["sleep 1000", "sh"]);
  // The terminal turns this sign into an interrupt for the group in front. `sleep` ends and the
  // shell has the keyboard again.
  await caller.call("terminal.input", { sessionId: "a", data: "\x03" });
  await expect.poll(() => shells.commands).toEqual(["sh", "sh"]);
});

test("what the computer runs besides its shells can't reach into their terminals", async () => {
  const caller = new TestCaller(startShells());
  for (const sessionId of ["a", "b"]) await caller.call("terminal.spawn", { sessionId });
  const options = { cwd: "/tmp", env: process.env, timeoutMs: 5000 };
  // Lists what a child process has inherited. The word at the end proves that the command ran,
  // since an empty output would pass the second check too.
  const { stdout } = await runProcess("/bin/sh", ["-c", "ls -l /dev/fd/; echo done"], options);
  expect(stdout).toContain("done");
  expect(stdout).not.toContain("ptmx");
});

test("a shell that has ended with the program leaves its text, below which the next one begins", async () => {
  const folder = newFolder();
  const shells = startShells(folder);
  const first = new TestCaller(shells);
  await first.call("terminal.spawn", { sessionId: "a", cwd: "/tmp" });
  await first.call("terminal.input", {
    sessionId: "a",
    data: "echo be''fore; printf '\\033[?1000h'\n",
  });
  await expect.poll(() => first.text).toContain("before");
  await first.screen();
  shells.keepScreens();

  // A second `Shells` on the same folder plays the next start of the program.
  const second = new TestCaller(startShells(folder));
  await second.call("terminal.spawn", { sessionId: "a", cwd: "/tmp" });
  await second.call("terminal.input", { sessionId: "a", data: "echo af''ter; exit\n" });
  await expect.poll(() => second.exitCode).toBe(0);
  const screen = await second.screen();
  expect(screen).toMatch(/before\r\n.*\[The shell has ended: .*\d.*\].*after\r\n/s);
  // The first shell had switched on mouse reports. No program is left to read them, so the kept
  // text must not switch them on again.
  expect(screen).not.toContain("\x1b[?1000h");

  const third = new TestCaller(startShells(folder));
  await third.call("terminal.spawn", { sessionId: "a", cwd: "/tmp" });
  await expect.poll(() => third.text).toContain("$");
  // The second shell ended by itself, and after that nothing is kept for its tab.
  expect(third.text).not.toContain("before");
});

// The middle value runs only in an interactive shell. In the second case `cat` takes the place of
// that shell, which then can't report its path, so what the profile sets without it has to do.
test.each([
  ["goes by what the user's shell has told", "PATH=/own:$PATH", /^\/own:\/usr\/bin:/],
  ["reads the profile where that tells nothing", "exec cat", /^\/usr\/bin:/],
])("a command on macOS %s", async (_, forTerminals, expected) => {
  // Loaded while the platform is still the true one, because the library chooses its native part
  // by that.
  await import("@lydell/node-pty");
  const platform = Object.getOwnPropertyDescriptor(process, "platform") as PropertyDescriptor;
  Object.defineProperty(process, "platform", { ...platform, value: "darwin" });
  onTestFinished(() => void Object.defineProperty(process, "platform", platform));
  const HOME = newFolder();
  // The system's comes first, and puts its own programs before all others.
  const profile = `PATH=/usr/bin:/bin:$PATH\ncase $- in *i*) ${forTerminals} ;; esac\n`;
  writeFileSync(join(HOME, ".bash_profile"), profile);
  const environment = { HOME, PATH: "/given", SHELL: "/bin/bash" };
  const read = withUserEnvironment(environment);
  const kept = new KeptScreens(newFolder());
  const caller = new TestCaller(new Shells(new Places("/"), environment, kept, undefined, read));
  // The dot marks where the path ends, for the expression below.
  await caller.call("terminal.spawn", { sessionId: "a", command: "echo PATH=$PATH." });
  await expect.poll(() => caller.exitCode).toBe(0);
  expect(/PATH=(.*)\./.exec(caller.text)?.[1]).toMatch(expected);
});

test("without the shell that was asked for the machine's own starts", async () => {
  const caller = new TestCaller(startShells());
  await caller.call("terminal.spawn", { sessionId: "a", cwd: "/tmp", shell: "no-such-shell" });
  await caller.call("terminal.input", { sessionId: "a", data: "echo $0; exit\n" });
  await expect.poll(() => caller.text).toContain("/bin/sh\r\n");
});

test("a shell in a folder that is not there says so", async () => {
  const caller = new TestCaller(startShells());
  const error = 'There is no folder "/nowhere".';
  const answer = { success: false, error };
  // The refusal is a result and not an error, so `call` returns it instead of throwing.
  expect(await caller.call("terminal.spawn", { cwd: "/nowhere" })).toEqual(answer);
});
