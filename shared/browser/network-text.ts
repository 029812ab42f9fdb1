import type { NetworkRequest } from "../types/browser-engine.ts";

const maxUrlChars = 200;
const maxHeaderChars = 300;
const maxBodyChars = 4_000;

/** What opens an account, by the names of headers and fields, which may be in the language of the site. */
const secretName =
  "(?:pass|pwd|kennwort|wachtwoord|contrase|senha|senord|adgangskode|salasana|secret|token|otp|credential|api-?_?key|auth(?!ors?(?![a-z]))|session|cookie|signature)";
const secretHeader = new RegExp(secretName, "i");
/** A page chooses these texts, so no letter is read again for each that may begin a name. */
const secretFields = [
  // JSON
  new RegExp(
    `("(?=[^"]*${secretName})[^"]*"\\s*:\\s*)(?:"(?:\\\\.|[^"\\\\])*"?|[^\\s,{}[\\]]+)`,
    "gi",
  ),
  // An address, or a form that is written like one
  new RegExp(`((?:^|[?&#])(?=[^?&#=\\s"]*${secretName})[^?&#=\\s"]*=)[^&\\s"]+`, "gim"),
  // A form in parts
  new RegExp(
    `(name="(?=[^"]*${secretName})[^"]*"(?:\\r?\\n[^\\r\\n]+){0,3}\\r?\\n\\r?\\n)[^\\r\\n]+`,
    "gi",
  ),
];

export function requestLine(request: NetworkRequest): string {
  const { durationMs, errorText, fromCache, method, resourceType, sizeBytes = 0, url } = request;
  const status = [request.status, request.statusText].filter(Boolean).join(" ");
  const outcome = request.failed ? `failed (${errorText})` : status || "no answer yet";
  const facts = [
    durationMs !== undefined && `${durationMs} ms`,
    fromCache && "from the cache",
    sizeBytes > 0 && `${Math.ceil(sizeBytes / 1024)} KB`,
  ];
  const told = facts.filter(Boolean).join(", ");
  return `${method} ${addressText(url)}: ${outcome}, ${resourceType}${told && ` (${told})`}`;
}

export function addressText(url: string): string {
  return withoutSecretFields(url).slice(0, maxUrlChars);
}

/** With all that both sides have said, but for what opens an account. */
export function wholeRequest(request: NetworkRequest): string {
  const { requestBody, requestHeaders, responseBody, responseHeaders } = request;
  const parts = [
    ["Sent", headerLines(requestHeaders), bodyText(requestBody)],
    ["Answered", headerLines(responseHeaders), bodyText(responseBody)],
  ];
  const texts = parts.flatMap(([title, headers, body]) =>
    headers || body ? [`${title}:\n${[headers, body].filter(Boolean).join("\n\n")}`] : [],
  );
  return [requestLine(request), ...texts].join("\n");
}

function headerLines(headers: Record<string, string> = {}): string {
  const lines = Object.entries(headers).map(([name, value]) => {
    const shown = secretHeader.test(name) ? "•••" : withoutSecretFields(value);
    return `${name}: ${shown.slice(0, maxHeaderChars)}`;
  });
  return lines.join("\n");
}

function bodyText(body = ""): string {
  const shown = withoutSecretFields(body);
  return shown.length > maxBodyChars ? `${shown.slice(0, maxBodyChars)}\n… (cut)` : shown;
}

function withoutSecretFields(text: string): string {
  return secretFields.reduce((shown, field) => shown.replace(field, "$1•••"), text);
}
