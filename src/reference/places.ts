/*
 * Downloads locations and companies for the user and stores them through two writers, each of
 * which pairs a table and its columns with a function that turns one record into a row. Downloads
 * finish before a writer is called, so a failed one leaves the stored rows as they were.
 */
import { failure } from '@/database/log'
import { textAsSent, requiredId, wholeWriter, requiredText, textOr } from '@/database/rows'
import {
  CacheDataPull_AccessibleCompanies,
  CacheDataPull_AccessibleLocations,
  CacheDataPull_UsersCompanyDetails,
  type FleetLocation,
} from '@/server/pulls'

const text = (value: string | null) => textOr(value, 'null')

const writeLocations = wholeWriter({
  location: 'StoreLocations',
  storeFailure: failure('StoreLocations', 'Failed to store locations', 201, 'index'),
  table: 'cache_locations',
  columns: [
    'id',
    'address1',
    'address2',
    'city',
    'companyid',
    'countryid',
    'countryname',
    'county',
    'createdby',
    'createddate',
    'locationname',
    'postcode',
    'telephonenumber',
    'fleetid',
  ],
  // The values are joined to the columns by position, so both lists must change together. A fleet
  // id of 0, below 0 or missing is stored as null, while 7 stays 7.
  row: (place: FleetLocation) => [
    requiredId(place.FleetLocationId),
    text(place.Address1),
    text(place.Address2),
    text(place.City),
    place.CompanyId ?? null,
    place.CountryId ?? null,
    text(place.CountryName),
    text(place.County),
    place.CreatedBy ?? null,
    textAsSent(place.CreatedDate),
    text(place.LocationName),
    textAsSent(place.Postcode),
    textAsSent(place.TelephoneNumber),
    place.FleetId && place.FleetId > 0 ? place.FleetId : null,
  ],
})

/** Downloads the locations that the user may see, and replaces the stored ones. */
export const StoreLocations = async () => writeLocations(await CacheDataPull_AccessibleLocations())

const writeCompanies = wholeWriter({
  location: 'StoreCompanyDetails',
  table: 'cache_companydata',
  columns: ['id', 'name'],
  row: ([company, name]: readonly [number, string]) => [requiredId(company), requiredText(name)],
})

/** Stores the user's own company first, and then those connected to it. */
export async function StoreCompanyDetails() {
  const { CompanyId, CompanyName } = await CacheDataPull_UsersCompanyDetails()
  const connected = await CacheDataPull_AccessibleCompanies()
  // The ids are compared as texts, so 3 and '3' are the same company. Without this the user's own
  // company could be written twice.
  const others = connected.filter(({ companyId }) => String(companyId) !== String(CompanyId))
  await writeCompanies([
    [CompanyId, CompanyName],
    ...others.map(({ companyId, companyName }) => [companyId, companyName] as const),
  ])
}
