import { evaluateMath } from "./evaluate-math.ts";

self.onmessage = ({ data: typed }: MessageEvent<string>) => {
  self.postMessage(evaluateMath(typed));
};
self.postMessage("ready");
