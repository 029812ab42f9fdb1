/** What is used here of the report that the test runner writes. */
export interface TestReport {
  testResults: {
    name: string;
    status: string;
    assertionResults: { fullName: string; status: string }[];
  }[];
}

export interface TestInFile {
  fullName: string;
  file: string;
}

interface TestCounts {
  passed: number;
  failed: TestInFile[];
  /** The files that failed as a whole, as one that does not load: they have no test to repeat. */
  brokenFiles: number;
}

/** A test that was to run and has no outcome counts as failed: the process that ran it may have died. */
export function countTests({ testResults }: TestReport): TestCounts {
  const counts: TestCounts = { passed: 0, failed: [], brokenFiles: 0 };
  for (const { name: file, status: fileStatus, assertionResults } of testResults) {
    const failed = assertionResults.filter(({ status }) => /^(failed|pending)$/.test(status));
    counts.failed.push(...failed.map(({ fullName }) => ({ fullName, file })));
    counts.passed += assertionResults.filter(({ status }) => status === "passed").length;
    const isWhole = assertionResults.length > 0 && fileStatus !== "failed";
    if (!isWhole && !failed.length) counts.brokenFiles++;
  }
  return counts;
}
