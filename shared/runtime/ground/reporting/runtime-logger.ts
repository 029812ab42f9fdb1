type Log = (tag: string, ...details: unknown[]) => void;

/** Console logging in which each line carries the tag of its store. */
export interface RuntimeLogger {
  debug: Log;
  info: Log;
  warn: Log;
  error: Log;
}

export const silentLogger: RuntimeLogger = { debug() {}, info() {}, warn() {}, error() {} };
