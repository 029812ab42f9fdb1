import { observer } from "mobx-react-lite";
import { runtime } from "../../runtime.ts";

/** Brings a failed start of the session to the error boundary around it. */
export const StartupErrorProbe = observer(function StartupErrorProbe() {
  if (runtime.session.startupError) throw runtime.session.startupError;
  return null;
});
