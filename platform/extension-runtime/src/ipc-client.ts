/** Gives an extension's context its way to the shell. It runs there from its source text. */
export function installChromeApiIpc(
  scope: object,
  request: (...values: unknown[]) => Promise<unknown>,
) {
  Object.defineProperty(scope, "__chromeApiIpc", {
    value: (api: string, method: string, ...values: unknown[]) =>
      request("extension:api", { api, method, values }),
  });
}
