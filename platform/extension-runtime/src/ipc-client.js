/** Gives an extension's context its way to the shell. It runs there from its source text. */
export function installChromeApiIpc(scope, request) {
  Object.defineProperty(scope, "__chromeApiIpc", {
    value: (api, method, ...values) => request("extension:api", { api, method, values }),
  });
}
