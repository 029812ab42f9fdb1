import { expect, test } from "vitest";
import { newLines, WrittenText } from "./written-text.ts";

test("tells what is new on a screen, also when that has scrolled or was drawn anew", () => {
  const rows = (from: number, to: number) =>
    Array.from({ length: to - from }, (_, index) => `row ${from + index}`).join("\n");
  const cases: [earlier: string, text: string, told: string][] = [
    ["", "one", "one"],
    ["one", "one\ntwo", "two"],
    ["one\n$", "one\n$ ls\na b\n$", "$ ls\na b\n$"],
    ["one\n$", "one\n$", ""],
    ["a: 10%\nb: 5%", "a: done\nb: 50%", "a: done\nb: 50%"],
    [rows(0, 5000), rows(200, 5200), rows(5000, 5200)],
    [rows(0, 5000), rows(9000, 14_000), rows(9000, 14_000)],
  ];
  expect(cases.map(([earlier, text]) => newLines(earlier, text))).toEqual(
    cases.map(([, , told]) => told),
  );
});

test.each([
  "(anna@login1.hpc.example) Verification code: ",
  "Passcode or option (1-3): ",
  `Enter passphrase for key '/home/${"a".repeat(80)}/.ssh/id_ed25519': `,
  "[sudo] Passwort für anna: ",
  "[sudo] contraseña para anna: ",
  "[sudo] anna 的密码：",
  "Second Factor:",
  "Enter PEM pass phrase:",
  "Are you sure you want to continue connecting (yes/no/[fingerprint])? ",
  "Do you want to continue? [Y/n] ",
  "您希望继续执行吗？ [Y/n] ",
  "Is this ok [y/N]: ",
  "replace a.txt? [y]es, [n]o, [A]ll, [N]one, [r]ename: ",
])("takes %j for a question while the cursor stands behind it", async (question) => {
  const written = new WrittenText();
  await written.add(`Welcome\r\n${question}`);
  expect(written.isQuestion).toBe(true);
  await written.add("\r\n");
  expect(written.isQuestion).toBe(false);
});

test.each([
  "anna@laptop:~$ ",
  "Compiling code: main.cpp",
  "tokenizer.json:  42%",
  "Linking [3/9]: ",
])("takes %j for none", async (line) => {
  const written = new WrittenText();
  await written.add(line);
  expect(written.isQuestion).toBe(false);
});
