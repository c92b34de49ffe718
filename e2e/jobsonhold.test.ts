/*
 * Checks that jobs on hold can be resumed from the server and from the device, and that a resumed
 * job carries what the server has added meanwhile. The small helpers find a row by its job id,
 * click its resume button and confirm that this job is the one being worked on. The first test
 * goes from a refusal to a success and then goes offline; the second replaces the server's answer
 * between a pause and a resume.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  askServer,
  control,
  device,
  hold,
  openApp,
  openJob,
  openWheel,
  picture,
  press,
  restart,
  signIn,
  sql,
  useBrowser,
  waitForHome,
} from './browser'

useBrowser()

/**
 * A locator is looked up anew at each use, so these helpers stay valid when the list is rebuilt.
 */
const jobs = (page: Page) => page.locator('#table_jobsonhold > li')
const resume = (page: Page, jobId: string) => jobs(page).filter({ hasText: jobId }).locator('.button_resume').click()

async function openJobsOnHold(page: Page) {
  await page.click('#button_jobsonhold')
  await jobs(page).first().waitFor()
}

async function isWorkedOn(page: Page, jobId: string) {
  await page.waitForSelector('#all.shown .vehicle')
  // The session storage tells which job is open; the vehicle section alone would appear for a
  // wrong one as well.
  expect(await page.evaluate(() => sessionStorage.getItem('currentjobid'))).toBe(jobId)
}

test('a job on hold is resumed, and so is one in whose middle the page ended, with a signal or without', async () => {
  const context = await device()
  const page = await openApp(context)
  await signIn(page)
  await openJobsOnHold(page)
  await picture(page, 'jobsonhold', { upright: true })

  // Picks the first job that can be resumed now, and reads its id from the last dd of the id cell,
  // so the test does not depend on a fixed job.
  const onServer = await jobs(page)
    .filter({ has: page.locator('.button_resume:enabled') })
    .first()
    .locator('.id dd')
    .last()
    .innerText()
  // The held answer keeps the resuming state on screen for a picture, and is then released as a
  // 403 to bring up the refusal.
  const answer = await hold('/TabletAPI/GetJobDetails_ForJobId')
  await resume(page, onServer)
  await picture(page, 'jobsonhold-resuming')
  await answer({ status: 403 })
  await page.getByText('You are not authorised to access this job.').waitFor()
  await picture(page, 'jobsonhold-refused')
  await page.click('#button_ok')
  // At the server the job has no vehicle yet.
  await askServer(page, '/TabletAPI/ChangeJobVehicle', { jobId: onServer, vehicleId: '0' })
  await resume(page, onServer)
  await isWorkedOn(page, onServer)

  await openJob(page, '50007')
  // Marks the job as begun, the state in which the page is then ended by the restart.
  await sql(page, `update jobs set begun = 'true' where id = '50007'`)
  await restart(page)
  // The sign-in offers to refresh the vehicles, and the fitter declines.
  await Promise.all([signIn(page), page.click('#button_no')])
  await context.setOffline(true)
  await openJobsOnHold(page)
  // The job resumed above and 50007 are expected without a signal, so the list can then be served
  // from the device alone.
  expect(await jobs(page).count()).toBe(2)
  await picture(page, 'jobsonhold-offline')
  await resume(page, '50007')
  await isWorkedOn(page, '50007')
})

test('what somebody else has done since a job was paused is there when it is resumed', async () => {
  const page = await openApp(await device())
  await signIn(page)
  await openJobsOnHold(page)
  await resume(page, '50013')
  await isWorkedOn(page, '50013')
  await press(page, 'button_policydetails_close', 'button_pause', 'button_areyousure_pause_yes')
  await waitForHome(page)
  // Sends the pause before the server is asked for the job again; evaluate waits for the upload to
  // finish.
  await page.evaluate(() => window.brenlow.upload())

  const path = '/TabletAPI/GetJobDetails_ForJobId'
  const job = await askServer<{ workItemList: object[] }>(page, path, { jobId: '50013' })
  // Copies an existing work item so that all its other fields are filled, and overrides what makes
  // it a separate one: its id, type, wheel and findings.
  const inspection = {
    ...job.workItemList[0],
    WorkItemId: 999,
    WorkItemTypeId: 3,
    WheelPosition: 'A2',
    TreadDepth_Middle: 4.5,
    Comments: 'Cut, seen by Lee',
  }
  // The prepared answer keeps the real items and appends the new one, as if somebody else had
  // added it during the pause.
  await control('answers', { path, body: { ...job, workItemList: [...job.workItemList, inspection] } })
  await openJobsOnHold(page)
  await resume(page, '50013')
  await isWorkedOn(page, '50013')
  await press(page, 'button_policydetails_close')
  await openWheel(page, 'A2')
  // The depth of 4.5 exists only in the prepared answer, so finding it at wheel A2 proves that the
  // job was fetched again and not just reopened from the device.
  expect(await page.inputValue('#input_treaddepthmiddle')).toBe('4.5')
})
