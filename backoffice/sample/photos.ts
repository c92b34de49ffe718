/*
 * Makes the photos of the sample jobs whose status id is 9 and leaves the other jobs out. The
 * photos share one picture, joined once from pieces of base64 text, so just their ids, types and
 * times differ. The result is a Map, so looking up a job that was left out gives undefined and not
 * an empty list.
 */
import type { SampleJob } from './jobs.ts'

/** The image is a small drawing of a truck. */
const truck = `data:image/jpeg;base64,${[
  '/9j/4AAQSkZJRgABAQAAAQABAAD/4gHYSUNDX1BST0ZJTEUAAQEAAAHIAAAAAAQwAABtbnRyUkdCIFhZWiAH4AABAAEAAAAAAABhY3NwAAAAAAAAAAAAAA',
  'AAAAAAAAAAAAAAAAAAAAAAAQAA9tYAAQAAAADTLQAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAlkZXNjAAAA',
  '8AAAACRyWFlaAAABFAAAABRnWFlaAAABKAAAABRiWFlaAAABPAAAABR3dHB0AAABUAAAABRyVFJDAAABZAAAAChnVFJDAAABZAAAAChiVFJDAAABZAAAAC',
  'hjcHJ0AAABjAAAADxtbHVjAAAAAAAAAAEAAAAMZW5VUwAAAAgAAAAcAHMAUgBHAEJYWVogAAAAAAAAb6IAADj1AAADkFhZWiAAAAAAAABimQAAt4UAABja',
  'WFlaIAAAAAAAACSgAAAPhAAAts9YWVogAAAAAAAA9tYAAQAAAADTLXBhcmEAAAAAAAQAAAACZmYAAPKnAAANWQAAE9AAAApbAAAAAAAAAABtbHVjAAAAAA',
  'AAAAEAAAAMZW5VUwAAACAAAAAcAEcAbwBvAGcAbABlACAASQBuAGMALgAgADIAMAAxADb/2wBDACAWGBwYFCAcGhwkIiAmMFA0MCwsMGJGSjpQdGZ6eHJm',
  'cG6AkLicgIiuim5woNqirr7EztDOfJri8uDI8LjKzsb/2wBDASIkJDAqMF40NF7GhHCExsbGxsbGxsbGxsbGxsbGxsbGxsbGxsbGxsbGxsbGxsbGxsbGxs',
  'bGxsbGxsbGxsbGxsb/wAARCAAkAEADASIAAhEBAxEB/8QAGgABAQADAQEAAAAAAAAAAAAAAAQCBQYDAf/EACoQAAICAgADBQkAAAAAAAAAAAECAAMEERIx',
  'UQUTFCEzIjI0UlNxgpGi/8QAFwEBAQEBAAAAAAAAAAAAAAAAAAECA//EABoRAAMBAQEBAAAAAAAAAAAAAAABAhExAxL/2gAMAwEAAhEDEQA/ALomdPqiVT',
  'WmcIolsRowiiWyDLyEqvKsGJ0D5SaVS3wyiT+Mr+Vv1KJU0+Cpc9M6fVE97LqqiBZYib5cTAbmirsapw6HTDkZHnd9fkGxtvsAbAkYR1T2Iicbuqr1J0IR',
  '0sXiRlZeqnYnL39++JTUxLCvfs9J69nW34yOFYoGPIiAdLNP2p8V+ImPjsn6n8iTZTWXq7E7dpKWo3FKXp8DK3usD9jNvOexqnFoJUgDnuWSSsL6X94IiJ',
  's5iIiAIiIAiIgH/9k=',
].join('')}`

/**
 * The key is the type id of a job, and each name becomes one photo, in this order. A type without
 * an entry still puts its job in the map, with an empty list. A job 50_020 of type 1 would get the
 * photos 500_200 and 500_201, so more than ten names would run into the ids of the next job.
 */
const photoTypes: Record<number, string[]> = { 1: ['VehicleBefore', 'Mileage'], 3: ['Supply Only'] }

/** Gives the photos that came with paused jobs, by the id of the job. */
export const samplePhotos = (jobs: readonly SampleJob[]) =>
  new Map(
    jobs
      .filter(({ jobStatusId }) => jobStatusId === 9)
      .map(({ jobId, jobTypeId, startedDate }) => [
        jobId,
        (photoTypes[jobTypeId] ?? []).map((ImageType, place) => ({
          PhotoId: jobId * 10 + place,
          ImageType,
          Timestamp: startedDate,
          ImageContent: truck,
        })),
      ]),
  )
