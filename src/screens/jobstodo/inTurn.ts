import { isOver } from '@/components/actions'

/** For the selected jobs, one after the other: what fails for one does not stop the next, and is told at the end. */
export async function inTurn<Job>(jobs: readonly Job[], work: (job: Job) => Promise<unknown>) {
  const failures: unknown[] = []
  for (const job of jobs) {
    try {
      await work(job)
    } catch (error) {
      if (isOver(error)) throw error
      failures.push(error)
    }
  }
  if (failures.length) throw failures[0]
}
