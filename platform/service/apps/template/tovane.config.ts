export default {
  subtitle: "A list that grows",
  components: [
    { name: "Board", type: "ui", path: "components/board" },
    { name: "Sync", type: "process", path: "components/sync", processMode: "persistent" },
    {
      name: "Report",
      type: "process",
      path: "components/report",
      processMode: "triggered",
      triggers: [{ name: "Every morning", kind: "schedule", schedule: "0 8 * * 1-5" }],
    },
  ],
  skills: [{ name: "board", path: "skills/board/SKILL.md" }],
};
