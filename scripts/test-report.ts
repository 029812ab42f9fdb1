/** What is used here of the report that the test runner writes. */
export interface TestReport {
  testResults: {
    name: string;
    status: string;
    assertionResults: { fullName: string; status: string }[];
  }[];
}

export interface FailedTest {
  file: string;
  /** Missing when the file failed as a whole: it did not load, or could not clean up. */
  fullName?: string;
}

interface TestCounts {
  passed: number;
  failed: FailedTest[];
}

/** A test that was to run and has no outcome counts as failed: the process that ran it may have died. */
export function countTests({ testResults }: TestReport): TestCounts {
  const counts: TestCounts = { passed: 0, failed: [] };
  for (const { name: file, status: fileStatus, assertionResults } of testResults) {
    const failed = assertionResults.filter(({ status }) => /^(failed|pending)$/.test(status));
    counts.failed.push(...failed.map(({ fullName }) => ({ fullName, file })));
    counts.passed += assertionResults.filter(({ status }) => status === "passed").length;
    const isWhole = assertionResults.length > 0 && fileStatus !== "failed";
    if (!isWhole && !failed.length) counts.failed.push({ file });
  }
  return counts;
}
