/*
 * Wraps a promise-returning operation in React state, so that a view can show progress and
 * failure. `run` raises the flag and drops the old error before it calls the operation; `finally`
 * lowers the flag on either outcome.
 */
import { t } from "@lingui/core/macro";
import { useCallback, useState } from "react";
import { failureText } from "#shared/runtime/ground/api/failure-text.ts";

/** Whether one action of a view runs, and why it failed. `run` answers null after a failure. */
export function useAsyncAction(defaultErrorText = t`Operation failed`) {
  const [isRunning, setRunning] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const clearError = useCallback(() => setError(null), []);

  const run = useCallback(
    async <Result>(operation: () => Promise<Result>, errorText = defaultErrorText) => {
      setRunning(true);
      setError(null);
      try {
        return await operation();
      } catch (failure) {
        // A thrown value that is no Error, such as a bare text, is not shown itself: the view gets
        // `errorText`, as it does when `failureText` answers with an empty text.
        setError((failure instanceof Error && failureText(failure)) || errorText);
        return null;
      } finally {
        setRunning(false);
      }
    },
    [defaultErrorText],
  );

  return { isRunning, error, setError, clearError, run };
}
