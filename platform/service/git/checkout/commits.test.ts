import { execFileSync } from "node:child_process";
import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { Checkout } from "./checkout.ts";

/** What each test begins with, made once. */
const prepared = mkdtempSync(join(tmpdir(), "commits-"));
let data: string;
let folder: string;

beforeAll(() => {
  const script = `git init -q library; cd library; git commit -qm 1 --allow-empty; git commit -qm 2 --allow-empty
    git init -q ../notes; cd ../notes; mkdir dir; ln -s a.txt docs
    for name in .env a.txt b.txt c.txt dir/1 dir/2; do echo $name > $name; done
    for name in gone left; do git submodule --quiet add ../library $name; done
    git add .; git commit -qm Begin`;
  run(script, prepared);
});
afterAll(() => rmSync(prepared, { recursive: true }));
beforeEach(() => {
  data = mkdtempSync(join(tmpdir(), "commits-"));
  folder = join(data, "notes");
  cpSync(prepared, data, { recursive: true, verbatimSymlinks: true });
});
afterEach(() => rmSync(data, { recursive: true }));

/** In a terminal. */
function run(script: string, cwd = folder): string {
  const identity = ["AUTHOR", "COMMITTER"].flatMap((role) => [
    [`GIT_${role}_NAME`, "Ben"],
    [`GIT_${role}_EMAIL`, "ben@test.example"],
  ]);
  const env = { ...process.env, ...Object.fromEntries(identity), GIT_ALLOW_PROTOCOL: "file" };
  return execFileSync("sh", ["-ec", script], { cwd, encoding: "utf8", env, stdio: "pipe" });
}

function commit(files?: string[], place = folder): Promise<void> {
  const author = { name: "Anna", email: "anna@test.example" };
  const { signal } = new AbortController();
  return new Checkout(place, { author, signal }).commit("Change", files);
}

/** What the last commit has changed, and what is left to commit. */
function outcome(place = folder): string[][] {
  expect(run("git fsck --no-dangling", place)).toBe("");
  const commands = [
    "git show --format= --name-status --no-renames",
    "git status --short --untracked-files=all --no-renames",
  ];
  return commands.map((command) => run(command, place).trimEnd().replaceAll("\t", " ").split("\n"));
}

const manyChanges = `git rm -q --cached .env c.txt; echo .env > .gitignore
  rm docs; mkdir docs; echo > docs/1; echo > docs/2
  git mv b.txt -- -b.txt; echo > b.txt; echo > brief; git add brief; rm brief
  git submodule --quiet add ../library new; git rm -q gone
  git -C left checkout -q HEAD~1; git add left
  echo > ':(top)*'; echo 2 > a.txt; git add a.txt; echo 3 > a.txt`;

test("a commit of all has each change, and no submodule that a switch has left behind", async () => {
  run(manyChanges);
  await commit();
  expect(outcome()).toEqual([
    [
      "A -b.txt",
      "D .env",
      "A .gitignore",
      "M .gitmodules",
      "A :(top)*",
      "M a.txt",
      "M b.txt",
      "D docs",
      "A docs/1",
      "A docs/2",
      "D gone",
      "A new",
    ],
    ["M  left"],
  ]);
});

test("a file that git alone has lost stays in it, unless it is to be ignored", async () => {
  run("git rm -rq --cached .; echo .env > .gitignore; echo 2 > a.txt");
  await commit();
  expect(outcome()[0]).toEqual(["D .env", "A .gitignore", "M a.txt"]);
});

test("a commit of a part leaves the rest as it was staged", async () => {
  run(`git config core.splitIndex true; ${manyChanges}`);
  await commit([".env", "-b.txt", "brief", "docs", "docs/1"]);
  expect(outcome()).toEqual([
    ["A -b.txt", "D .env", "D b.txt", "D docs", "A docs/1"],
    [
      "M  .gitmodules",
      "MM a.txt",
      "D  c.txt",
      "D  gone",
      "M  left",
      "A  new",
      "?? .gitignore",
      "?? :(top)*",
      "?? b.txt",
      "?? c.txt",
      "?? docs/2",
    ],
  ]);
});

test("a folder stands for the files in it, and a submodule for itself", async () => {
  run(
    `echo > dir/3; rm dir/1; echo > dir.txt; rm docs; mkdir docs; echo > docs/1
    git -C left checkout -q HEAD~1; git clone -q left dir/new`,
  );
  await commit(["./dir/", "docs/"]);
  expect(outcome()).toEqual([
    ["D dir/1", "A dir/3", "D docs", "A docs/1"],
    [" M left", "?? dir.txt", "?? dir/new/"],
  ]);
  await commit(["left", join(folder, "dir/new")]);
  expect(outcome()).toEqual([["A dir/new", "M left"], ["?? dir.txt"]]);
});

test("the first commit of all can be a part, and so can one in a worktree", async () => {
  run(
    "rm -r .git gone left; git init -q --object-format=sha256; git add a.txt b.txt; echo 2 > a.txt",
  );
  await commit(["a.txt", "docs"]);
  expect(outcome()).toEqual([
    ["A a.txt", "A docs"],
    ["A  b.txt", "?? .env", "?? .gitmodules", "?? c.txt", "?? dir/1", "?? dir/2"],
  ]);
  const tree = join(data, "tree");
  run(
    `git worktree add -q ${tree}; cd ${tree}; echo 3 > a.txt; git add a.txt; echo > new; echo > .git-`,
  );
  await commit(["new"], tree);
  expect(outcome(tree)).toEqual([["A new"], ["M  a.txt", "?? .git-"]]);
});

test("a merge or a cherry-pick is committed as a whole, once its conflicts are solved", async () => {
  run(`git switch -qc other; echo theirs > a.txt; echo > new; git add new; git commit -qam Theirs
    git switch -q -; echo ours > a.txt; git commit -qam Ours`);
  for (const operation of ["merge", "cherry-pick"]) {
    run(`git ${operation} other || true; git -C left checkout -q HEAD~1; echo > beside`);
    await expect(commit()).rejects.toThrow("There are still conflicts in a.txt.");
    run("echo both > a.txt");
    await expect(commit(["a.txt"])).rejects.toThrow(
      `A ${operation} can only be committed whole. Left out: new.`,
    );
    expect(run("git status --short")).toBe("UU a.txt\n M left\nA  new\n?? beside\n");
    await commit(["a.txt", "new"]);
    const [, left] = outcome();
    expect(left).toEqual([" M left", "?? beside"]);
    expect(run("git diff --name-only HEAD~1 HEAD")).toBe("a.txt\nnew\n");
    run("git reset -q --hard HEAD~1; git submodule --quiet update");
  }
});

test.each([
  ["names a file that is not there", "", ["b.txt", "none"], "pathspec 'none'"],
  [
    "would change a text that git protects",
    "git config core.safecrlf true; git config core.autocrlf true",
    undefined,
    "LF would be replaced",
  ],
  [
    "can't move its branch",
    "git pack-refs --all; mkdir -p .git/refs/heads/$(git branch --show-current)/x/y; touch .git/refs/heads/$(git branch --show-current)/x/y/z",
    undefined,
    "couldn't set",
  ],
  [
    "has the conflicts of a stash",
    "git stash -q; echo ours > b.txt; git commit -qam Ours; git stash pop || true",
    undefined,
    "conflicts in b.txt",
  ],
])("a commit that %s leaves the index as it was", async (_, script, files, reason) => {
  run(`echo 2 > a.txt; git add a.txt; echo 3 > a.txt; echo 2 > b.txt; rm dir/1; ${script}`);
  const state = () => run("git ls-files --stage; git status --short; git log --oneline; ls .git");
  const before = state();
  await expect(commit(files)).rejects.toThrow(reason);
  expect(state()).toBe(before);
});
