import { createHash, randomUUID } from "node:crypto";
import { createContext, Script } from "node:vm";

const secret = randomUUID();

const secretName = (text: string) =>
  `_${createHash("sha256").update(secret).update(text).digest("hex")}`;

export interface NamedScript {
  name: string;
  code: string;
}

/** What keeps a text from being a script, as the browser reads it. */
export type FindFault = (text: string) => Promise<string | null>;

/**
 * Code that waits in every document, each part behind a condition.
 *
 * A text that closes more braces than it has opened would go on behind its condition. So a jump out of a block ends it
 * whose name it can't know: with such a text all of this is no script.
 *
 * What the code declares would be there in every document too, and a site that declares the same would have no scripts
 * any more. So a function holds it, and shares it where a condition is met: what one script declares, the next ones use.
 * The conditions stand outside: inside, a script's own `var self` or `var location` would be what they look at.
 */
export function joinParts(parts: { condition: string; files: NamedScript[] }[]): string {
  const conditions = parts.map(({ condition }) => condition);
  const blocks = parts.map(({ files }) => blockOf(files));
  const join = (tests: string[], first = "") =>
    blocks.map((block, index) => `if (${tests[index]}) { ${first}${block} }`).join("\n");
  const names = namesIn(blocks);
  if (names.length === 0) return join(conditions);
  const own = secretName(names.join());
  const met = `${own}_`;
  const members = names.map(
    (name) => `["${name}", () => ${name}, (${own}) => { ${name} = ${own} }]`,
  );
  const tests = parts.map((_, index) => `${met}[${index}]`);
  const open = `(function (${own}, ${met}) { ${own} = ${own}([${members}]);`;
  return `${open}\n${join(tests, `${own}(); `)}\n}).call(this, ${shareOnce}, [${conditions}]);`;
}

/** The files of a part use what others of it declare. Behind one that throws, the next begins all the same. */
function blockOf(files: NamedScript[]): string {
  const name = secretName(files.map(({ code }) => code).join());
  const next = `${name}_`;
  const error = `${name}$`;
  const cases = files.map(
    ({ code }, index) => `case ${index}: ${next} = ${index + 1};\n${code}\n;`,
  );
  const names = JSON.stringify(files.map((file) => file.name));
  return `${name}: for (let ${next} = 0; ${next} < ${files.length}; ) try {
    switch (${next}) {\n${cases.join("\n")}\nbreak ${name}; }
  } catch (${error}) { console.error(${names}[${next} - 1], ${error}); }`;
}

/** The files that can stand in a part: what is no script, alone or beside those before it, would keep all from running. */
export async function scriptsAmong(
  files: NamedScript[],
  findFault: FindFault,
  tell: (message: string) => void,
): Promise<NamedScript[]> {
  const together = (some: NamedScript[]) => unrun(blockOf(some));
  const areScripts = files.every(({ code }) => isScript(code));
  if (files.length === 0 || (areScripts && isScript(together(files)))) return files;
  const faultIn = async (text: string) => (isScript(text) ? null : findFault(text));
  const kept: NamedScript[] = [];
  for (const file of files) {
    const fault = (await faultIn(file.code)) ?? (await faultIn(together([...kept, file])));
    if (fault) tell(`${file.name}: ${fault}`);
    else kept.push(file);
  }
  return kept;
}

const unrun = (block: string) => `if (false) { ${block} }`;

/** Browsers may read more. */
function isScript(text: string): boolean {
  try {
    return !!new Script(text);
  } catch {
    return false;
  }
}

const readNames = new Script("Object.getOwnPropertyNames(globalThis)");

/** What blocks declare for all scripts around them. None of them runs. A text that only newer engines know has none. */
function namesIn(blocks: string[]): string[] {
  const scope = createContext(Object.create(null));
  const list = () => readNames.runInContext(scope) as string[];
  const usual = new Set(list());
  for (const block of blocks) {
    try {
      new Script(unrun(block)).runInContext(scope);
    } catch {}
  }
  return list().filter((name) => !usual.has(name));
}

type SharedName = [name: string, get: () => unknown, set: (value: unknown) => void];

/** Runs in a document from its source text. As with any `var`, what is there already stays. */
function shareOnce(members: SharedName[]) {
  const scope = globalThis as Record<string, unknown>;
  return () => {
    for (const [name, get, set] of members.splice(0)) {
      try {
        if (name in scope) set(scope[name]);
        Object.defineProperty(scope, name, { get, set, configurable: true, enumerable: true });
      } catch {
        // Such as `location`, which nobody replaces.
      }
    }
  };
}

/** What waits in a document runs before that has any element. Of the first one observers hear before the site's own scripts. */
export function onceRooted(code: string): string {
  return `((start) => {
    if (document.documentElement) return start();
    new MutationObserver((_, observer) => {
      if (!document.documentElement) return;
      observer.disconnect();
      start();
    }).observe(document, { childList: true });
  })(() => {
    ${code}
  });`;
}

/**
 * A document that is open when the code changes, or its extension begins anew, has had it already. The extension has another
 * world there by then, so the last one answers, to a word that no site knows. The extension itself can find out its own word.
 */
export function runOnce(name: string, code: string): string {
  const word = JSON.stringify(secretName(name));
  return `if (dispatchEvent(new Event(${word}, { cancelable: true }))) {
    addEventListener(${word}, (event) => event.preventDefault());
    ${code}
  }`;
}

/** Runs in a document from its source text, before that has anything. */
export function isMeant(
  wanted: RegExp,
  unwanted: RegExp,
  isOnPageOnly: boolean,
  isForEmpty: boolean,
  sites: string[] | null,
): boolean {
  if (isOnPageOnly && top !== self) return false;
  let url = location.href;
  if (isForEmpty && /^(about|blob|data):/.test(url)) {
    try {
      url = parent.location.href;
    } catch {
      url = `${location.ancestorOrigins[0]}/`;
    }
    const isOfOther = origin !== "null" && URL.parse(url)?.origin !== origin;
    if (isOfOther) url = `${origin}/`;
  }
  url = url.split("#", 1)[0] ?? "";
  const isOpen = !sites || sites.includes(URL.parse(url)?.origin ?? "");
  return isOpen && wanted.test(url) && !unwanted.test(url);
}
