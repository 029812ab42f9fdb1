import { type KeyObject, sign, verify } from "node:crypto";
import { packages } from "../packages.ts";

/** What a feed says of the newest version, in `latest.yml`, `latest-mac.yml` or `latest-linux.yml`. */
export interface Release {
  version: string;
  /** Markdown. */
  releaseNotes: string;
  releaseDate: string;
  /** Of the archive, also relative to the feed. */
  url: string;
  size: number;
  /** Of the archive, in hex. */
  sha512: string;
  /** Of version and digest, in base 64. */
  signature: string;
}

/** Each system has an archive of its own. */
export function manifestName(channel: string, platform: string = process.platform): string {
  const systems: Record<string, string> = { darwin: "-mac", linux: "-linux" };
  return `${channel}${systems[platform] ?? ""}.yml`;
}

export function signRelease(release: SignedPart, key: KeyObject): string {
  return sign(null, signedText(release), key).toString("base64");
}

/** Throws for what is no release, and for one that the holder of the key has not made. */
export function readRelease(manifest: string, publicKey: string): Release {
  const { semver, yaml } = packages;
  const release = yaml.parse(manifest) as Partial<Release> | null;
  const { version, url, size, sha512, signature = "" } = release ?? {};
  // The first and the digest become names of files.
  const isWhole =
    semver.valid(version) && /^[0-9a-f]{128}$/.test(sha512 ?? "") && url && Number(size) > 0;
  if (!isWhole) throw new Error("The update feed does not name a release.");
  const found = release as Release;
  if (!verify(null, signedText(found), publicKey, Buffer.from(String(signature), "base64"))) {
    throw new Error(`The code signature of version ${version} is not valid.`);
  }
  return found;
}

type SignedPart = Pick<Release, "version" | "sha512">;

const signedText = ({ version, sha512 }: SignedPart) => Buffer.from(`${version}\n${sha512}`);
