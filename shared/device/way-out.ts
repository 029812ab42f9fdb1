import { resolve } from "node:path";

type Variables = Record<string, string>;

/** Each program reads another one. */
const certificates = [
  ...["NODE_EXTRA_CA_CERTS", "GIT_SSL_CAINFO", "SSL_CERT_FILE"],
  ...["REQUESTS_CA_BUNDLE", "CURL_CA_BUNDLE"],
];

/** No proxy leads back to this machine. */
const thisMachine = "localhost,127.0.0.1,::1";

/** By what programs get out of a company, and still reach the servers of this machine. They may run in any folder. */
export function wayOut(from = process.env): Variables {
  const proxies = Object.entries(from).filter(([name]) => /^(https?|all)_proxy$/i.test(name));
  const given = Object.fromEntries(proxies.filter(([, value]) => value)) as Variables;
  if (Object.keys(given).length > 0) {
    // Some programs read only one of the two names, and people set either.
    const lists = new Set([from.no_proxy, from.NO_PROXY, thisMachine].filter(Boolean));
    // The star means all, and only where it stands alone.
    given.no_proxy = given.NO_PROXY = lists.has("*") ? "*" : [...lists].join(",");
  }
  return { ...given, ...wholeCertificates(from) };
}

/** Files with the certificates of a company. They may be named from the folder of this program. */
export function wholeCertificates(from = process.env): Variables {
  const named = certificates.flatMap((name) => (from[name] ? [[name, resolve(from[name])]] : []));
  return Object.fromEntries(named);
}
