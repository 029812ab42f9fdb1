/** As events of `chrome.webNavigation` take it: one of the entries has to hold, with all that it names. */
export interface UrlFilter {
  /**
   * A key joins a part of the address and a test, as in `hostSuffix`. The exceptions are
   * `schemes`, a list of names, and `ports`, a list of numbers or of pairs with first and last.
   */
  url: Record<string, string | string[] | (number | [number, number])[]>[];
}

const tests: Record<string, (text: string, wanted: string) => boolean> = {
  Contains: (text, wanted) => text.includes(wanted),
  Equals: (text, wanted) => text === wanted,
  Prefix: (text, wanted) => text.startsWith(wanted),
  Suffix: (text, wanted) => text.endsWith(wanted),
  Matches: (text, wanted) => new RegExp(wanted).test(text),
};

export function isInFilter({ url: entries }: UrlFilter, shown: { url: string }): boolean {
  const { href, hash, host, hostname, pathname, search, protocol, port, origin } = new URL(
    shown.url,
  );
  const usualPort = protocol === "https:" ? 443 : 80;
  const url = href.slice(0, href.length - hash.length);
  const parts: Record<string, string> = {
    host: hostname,
    path: pathname,
    query: search.slice(1),
    url: port ? url : url.replace(host, hostname),
    originAndPath: origin + pathname,
  };
  const holds = ([name, wanted]: [string, unknown]) => {
    if (name === "schemes") return (wanted as string[]).includes(protocol.slice(0, -1));
    if (name === "ports") {
      const number = Number(port || usualPort);
      return (wanted as (number | [number, number])[]).some((one) => {
        const [first, last] = [one].flat() as [number, number?];
        // Both ends belong to the range: [8000, 8080] takes 8080, and a lone 443 is a range from
        // 443 to 443.
        return number >= first && number <= (last ?? first);
      });
    }
    // `originAndPathPrefix` splits before its last capital into `originAndPath` and `Prefix`. A
    // name that doesn't split, or has an unknown part or test, makes its entry fail.
    const [, part = "", test = ""] = /^(.+?)([A-Z][a-z]+)$/.exec(name) ?? [];
    // A dot stands before each part of a host.
    const text = name === "hostContains" ? `.${hostname}` : parts[part];
    return text !== undefined && tests[test]?.(text, String(wanted)) === true;
  };
  // An entry that names nothing holds for every address, and an empty list of entries for none.
  return entries.some((entry) => Object.entries(entry).every(holds));
}
