/**
 * Runs the options page: a checkbox that sets or removes one blocking rule, and a button that asks
 * for access to the manifest's sites. Neither state is stored here; both are read back from the
 * browser.
 */
const noPictures = document.querySelector("#no-pictures");
const rule = {
  id: 1,
  action: { type: "block" },
  condition: { urlFilter: "||two.localhost^", resourceTypes: ["image"] },
};

chrome.declarativeNetRequest.getDynamicRules().then((rules) => {
  noPictures.checked = rules.length > 0;
});
// The rule is removed in both cases, so adding it never meets a rule with the same id.
noPictures.addEventListener("change", () =>
  chrome.declarativeNetRequest.updateDynamicRules({
    removeRuleIds: [rule.id],
    addRules: noPictures.checked ? [rule] : [],
  }),
);

const { host_permissions: origins } = chrome.runtime.getManifest();

async function showAccess() {
  const hasAll = await chrome.permissions.contains({ origins });
  document.querySelector("#access").textContent = hasAll
    ? "Shelf names links by what they say."
    : "Lets Shelf name links by what they say.";
}

document.querySelector("#all-sites").addEventListener("click", async () => {
  // Asked right in the click, since the browser wants a user's gesture for it. After a refusal the
  // text is simply worked out again.
  await chrome.permissions.request({ origins });
  showAccess();
});
showAccess();
