import { matchPatterns, withoutFragment } from "../../../shared/url/match-pattern.ts";
import type { PageDocument, World } from "../../desktop/contract.ts";

/** The sites that may talk to an extension, as its manifest lists them. Their pages find `chrome.runtime` for it. */
export class TalkingSites {
  private readonly listed: RegExp;

  /** Of the world comes the way to the runtime, which `script` looks for among the site's own scripts. */
  constructor(
    matches: string[],
    closed: RegExp,
    readonly world: World,
    script: string,
  ) {
    this.listed = matchPatterns(matches);
    const address = `location.href.split("#", 1)[0]`;
    world.setSiteScript(
      `if (${this.listed}.test(${address}) && !${closed}.test(${address})) ${script}`,
    );
  }

  meet(document: PageDocument) {
    if (!this.listed.test(withoutFragment(document.url))) return;
    // It may have gone.
    this.world.enter(document).catch(() => {});
  }
}
