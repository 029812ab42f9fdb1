const webAddress = /^https?:\/\//i;

/** Of a web page, or of something in this program. */
const fullAddress = /^(https?|tovane(-dev|-local)?):\/\//i;

/** Top-level domains that far more often end the name of a file. */
const fileEndings = new Set(
  "cab cc java map md mk ml mm mov pl pm properties ps pub py rs sc sh so tf zip".split(" "),
);

/** Empty until the list has been loaded. */
let topLevelDomains = new Set<string>();

/** After a failure no domain is known, and the next call tries again. */
export async function loadTopLevelDomains(): Promise<void> {
  if (topLevelDomains.size > 0) return;
  const list = await import("tlds").catch(() => null);
  topLevelDomains = new Set(list?.default.flatMap((domain) => [domain, toAscii(domain)]));
}

function toAscii(domain: string): string {
  return /^[a-z]+$/.test(domain) ? domain : new URL(`https://${domain}`).hostname;
}

/** Whether `loadTopLevelDomains` has to end before the rules below can tell what this text is. */
export function needsTopLevelDomains(text: string): boolean {
  const typed = text.trim();
  if (topLevelDomains.size > 0 || /\s/.test(typed) || webAddress.test(typed)) return false;
  return lastLabelOf(typed) !== "";
}

/** Ends the names of machines nearby. */
const nearbyDomains = ["home", "internal", "lan", "local", "localhost", "test"];

/** Until the list has been loaded, every ending may be a domain. */
export function mayEndHost(label: string): boolean {
  return topLevelDomains.size === 0 || nearbyDomains.includes(label) || topLevelDomains.has(label);
}

export function isKnownTopLevelDomain(label: string): boolean {
  return topLevelDomains.has(label.toLowerCase());
}

/** Whether a typed text is an address, or words for the agent. */
export function classifyInput(text: string): "chat" | "browse" {
  const typed = text.trim();
  if (fullAddress.test(typed)) return "browse";
  if (/\s/.test(typed)) return "chat";
  if (isLocalAddress(typed)) return "browse";
  // "2.健康" is a choice from a list, as Chinese has no blank there.
  if (/^\d+\.\P{ASCII}+$/u.test(typed)) return "chat";
  return isKnownTopLevelDomain(lastLabelOf(typed)) && !mayBeFileName(typed) ? "browse" : "chat";
}

export function browseUrlFor(text: string): string | null {
  const typed = text.trim();
  if (!typed || fullAddress.test(typed)) return typed || null;
  return `${isLocalAddress(typed) ? "http" : "https"}://${typed}`;
}

/** The address that a text is, typed where one also writes messages. */
export function explicitUrlFor(text: string): string | null {
  const typed = text.trim();
  // Also after an address: the words that follow it are for the agent.
  if (/\s/.test(typed)) return null;
  if (webAddress.test(typed)) return typed;
  const hasOtherScheme = /^[a-z][a-z\d+.-]*:\/\//i.test(typed);
  // "12:30" and "ada@example.com" are answers to the agent, and would be gone if they were opened.
  const isTimeOrMail = /^\d+:|^[^/?#]*@/.test(typed);
  if (hasOtherScheme || isTimeOrMail || classifyInput(typed) === "chat") return null;
  return browseUrlFor(typed);
}

/** "localhost", or any host with a port. */
function isLocalAddress(typed: string): boolean {
  const port = /^[^/\s:]+:(\d+)([/?#]|$)/.exec(typed)?.[1];
  return port ? Number(port) <= 65_535 : /^localhost([/?#]|$)/i.test(typed);
}

/** "main.py", but neither "www.main.py" nor "main.py/docs". */
function mayBeFileName(typed: string): boolean {
  const ending = typed.slice(typed.lastIndexOf(".") + 1).toLowerCase();
  return fileEndings.has(ending) && !/^www\.|[/?#:]/i.test(typed);
}

function lastLabelOf(typed: string): string {
  const [host = ""] = typed.split(/[/?#:]/, 1);
  const dot = host.lastIndexOf(".");
  return dot > 0 ? host.slice(dot + 1) : "";
}
