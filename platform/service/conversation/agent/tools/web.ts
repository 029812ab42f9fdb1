import type { FormatCallback } from "html-to-text";
import { z } from "zod";
import type { PageLink } from "#shared/types/chat.ts";
import { Refusal } from "../../../refusal.ts";
import { skipOrAllow } from "../ordinary-script.ts";
import { secretName } from "./secret.ts";
import { type CallContext, singleTool } from "./tool.ts";
import { addressFrom, askWeb, type WebAnswer } from "./web-request.ts";

const toldHeaders = ["content-type", "location", "link", "retry-after", "etag", "last-modified"];

export const webFetch = singleTool("web_fetch", {
  about: "Reads a web page, or a text file of the web.",
  input: { url: z.string().min(1) },
  async run({ url }, call) {
    const headers = { Accept: "text/html, text/plain, */*;q=0.5" };
    const answer = await askWeb({ method: "GET", url, headers }, call);
    if (answer.status >= 400) throw new Refusal(422, `${answer.url} answers ${answer.status}.`);
    const isPage = answer.headers["content-type"]?.includes("html");
    const text = isPage ? await readableText(answer) : textIn(answer);
    call.tell({ links: [isPage ? await linkTo(answer) : { url: answer.url }] });
    const place = answer.url === addressFrom(url).href ? "" : `[From ${answer.url}]\n\n`;
    return place + (text.trim() || "This page has no text.");
  },
});

export const httpRequest = singleTool("http_request", {
  about: "Makes a request to an API.",
  input: {
    method: z.enum(["GET", "HEAD", "POST", "PUT", "PATCH", "DELETE"]).default("GET"),
    url: z.string().min(1),
    headers: z.record(z.string(), z.string()).default({}),
    body: z.string().optional(),
    secrets: z
      .array(
        z.object({
          ...secretName,
          header: z.string().min(1).describe("Such as Authorization"),
          prefix: z.string().default("").describe('Stands before the value, as "Bearer " does'),
        }),
      )
      .default([])
      .describe("Headers whose values are in the vault. The user is asked for each host"),
  },
  async run({ secrets, ...request }, call) {
    const secretHeaders = secretHeadersFor(request.url, secrets, call);
    const answer = await askWeb({ ...request, secretHeaders }, call);
    const told = toldHeaders.flatMap((name) => {
      return answer.headers[name] ? [`${name}: ${answer.headers[name]}`] : [];
    });
    return [`Status ${answer.status}`, ...told, "", textIn(answer)].join("\n").trim();
  },
});

interface SecretHeader {
  name: string;
  field?: string;
  header: string;
  prefix: string;
}

function secretHeadersFor(url: string, secrets: SecretHeader[], call: CallContext) {
  const { origin } = addressFrom(url);
  const { agentSecrets } = call.service;
  for (const { name, field } of secrets) {
    const { id, title } = agentSecrets.find(call.message.spaceId, { name, field });
    call.requireGrant({
      title: `Send the secret ${title}?`,
      description: `It would go to ${origin}${origin.startsWith("http:") ? ", unencrypted" : ""}.`,
      elements: skipOrAllow,
      grant: `secret ${JSON.stringify([id, field, origin])}`,
    });
  }
  return Object.fromEntries(
    secrets.map(({ header, prefix, ...secret }) => {
      return [header, prefix + agentSecrets.use(call.message, secret)];
    }),
  );
}

async function readableText(answer: WebAnswer): Promise<string> {
  const { convert } = await import("html-to-text");
  const skipped = ["script", "style", "noscript", "svg", "template", "nav"];
  return convert(textIn(answer), {
    wordwrap: false,
    selectors: [
      ...skipped.map((selector) => ({ selector, format: "skip" })),
      { selector: "img", format: "skip" },
      { selector: "a", options: { baseUrl: answer.url, ignoreHref: false } },
      { selector: "table", format: "dataTable" },
    ],
  });
}

/** With the title and the picture that the page has for those who link to it. */
async function linkTo(answer: WebAnswer): Promise<PageLink> {
  const { convert } = await import("html-to-text");
  const found = new Map<string, string>();
  const note: FormatCallback = ({ name, attribs, children }) => {
    const isTitle = name === "title";
    const key = isTitle ? name : (attribs.property ?? attribs.name);
    const text = (isTitle ? children.map(({ data }) => data).join("") : attribs.content)?.trim();
    if (key && text && !found.has(key)) found.set(key, text);
  };
  convert(textIn(answer), {
    baseElements: { selectors: ["title", "meta"] },
    selectors: [{ selector: "*", format: "note" }],
    formatters: { note },
  });
  const { url } = answer;
  const image = found.get("og:image");
  return {
    url,
    title: found.get("title") ?? found.get("og:title"),
    image: image && URL.canParse(image, url) ? new URL(image, url).href : undefined,
    siteName: found.get("og:site_name"),
  };
}

function textIn({ body, headers, isCut }: WebAnswer): string {
  if (body.subarray(0, 1000).includes(0)) {
    return `(${body.length} bytes that are no text: ${headers["content-type"]})`;
  }
  const charset = /charset="?([\w-]+)/i.exec(headers["content-type"] ?? "")?.[1] ?? "utf-8";
  const note = isCut ? "\n\n[The rest was too long to be read.]" : "";
  try {
    return new TextDecoder(charset).decode(body) + note;
  } catch {
    return new TextDecoder().decode(body) + note;
  }
}
