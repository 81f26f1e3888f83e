import { afterAll, beforeEach, type TestContext } from 'vitest'

/**
 * Prepares what the tests of a file share, and ends it with the returned function. After a failed test it is prepared
 * anew: a retry would find what the first try has left behind, and never pass.
 */
export function prepareTests(prepare: () => Promise<() => unknown>) {
  let end: (() => unknown) | null = null
  let last: TestContext['task'] | null = null
  beforeEach(async ({ task }) => {
    if (last?.result?.errors?.length) {
      await end?.()
      end = null
    }
    last = task
    end ??= await prepare()
  }, 180_000)
  afterAll(() => end?.())
}
