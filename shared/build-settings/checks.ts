export function requireBuildSetting(name: string, value: string | undefined): string {
  if (!value) throw new Error(`${name} is required`);
  return value;
}

export function assertStorageBucket(env: string, bucketName: string) {
  const expected = `tovane-drive-${env}`;
  if (bucketName === expected) return;
  throw new Error(`STORAGE_BUCKET_NAME expected ${expected}, got ${bucketName}`);
}

const loopbackHosts = ["localhost", "127.0.0.1"];

/** Keeps a build that goes to users from talking to hosts that only developers reach. */
export function assertDesktopEndpoints(env: string, apiUrl: string, syncUrl: string) {
  const joined = `${apiUrl} ${syncUrl}`;
  const localHosts = [...loopbackHosts, import.meta.env.LOCAL_API_HOST];
  if (env === "prod" && namesHost(joined, [...localHosts, import.meta.env.DEV_API_HOST])) {
    throw new Error(`Prod desktop build cannot use local/dev endpoints: ${joined}`);
  }
  if (env === "dev" && namesHost(joined, localHosts)) {
    throw new Error(`Dev desktop build cannot use local endpoints: ${joined}`);
  }
}

function namesHost(text: string, hosts: string[]): boolean {
  return hosts.some((host) => {
    const escaped = host.replace(/[.\\^$*+?()[\]{}|]/g, "\\$&");
    return host !== "" && new RegExp(`(?<!\\w)${escaped}(?!\\w)`).test(text);
  });
}
