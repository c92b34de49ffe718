/** Takes the texts in the order of the server's languages: English, German, Spanish, French, Swedish, Italian. */
const described = ([
  Description,
  Description_de,
  Description_es,
  Description_fr,
  Description_se,
  Description_it,
]: string[]) => ({
  Description,
  Description_de,
  Description_es,
  Description_fr,
  Description_se,
  Description_it,
})

/**
 * A row holds the id, the classification and then six texts in the order that `described` takes
 * them, with Swedish before Italian. The compiler can't notice two swapped languages, since all
 * are strings. The ids are written out because they have gaps, such as 11 and 13 to 15, so they
 * can't come from the place as in the lists below. Row 5 becomes `WorkTypeId` 5,
 * `ClassificationId` 3, `Description` "Regroove", `Description_de` "Nachschneiden" and so on.
 */
export const workItemTypes = (
  [
    [
      1,
      1,
      'Tyre Fit',
      'Reifenmontage',
      'Montaje de neumático',
      "Montage d'un pneu",
      'Däckmontering',
      'Montaggio pneumatico',
    ],
    [
      2,
      1,
      'Tyre Removal',
      'Reifendemontage',
      'Desmontaje de neumático',
      "Dépose d'un pneu",
      'Däckdemontering',
      'Smontaggio pneumatico',
    ],
    [
      3,
      1,
      'Full Inspection',
      'Volle Inspektion',
      'Inspección completa',
      'Inspection complète',
      'Full inspektion',
      'Ispezione completa',
    ],
    [
      4,
      1,
      'Casing Fit',
      'Karkassenmontage',
      'Montaje de carcasa',
      "Montage d'une carcasse",
      'Stommontering',
      'Montaggio carcassa',
    ],
    [5, 3, 'Regroove', 'Nachschneiden', 'Reesculturado', 'Recreusage', 'Omskärning', 'Riscolpitura'],
    [
      6,
      3,
      'Minor Repair',
      'Kleine Reparatur',
      'Reparación menor',
      'Petite réparation',
      'Mindre reparation',
      'Riparazione minore',
    ],
    [
      7,
      3,
      'Major Repair',
      'Große Reparatur',
      'Reparación mayor',
      'Grosse réparation',
      'Större reparation',
      'Riparazione maggiore',
    ],
    [
      8,
      3,
      'Puncture Repair',
      'Pannenreparatur',
      'Reparación de pinchazo',
      'Réparation de crevaison',
      'Punkteringsreparation',
      'Riparazione foratura',
    ],
    [9, 3, 'Balance', 'Auswuchten', 'Equilibrado', 'Équilibrage', 'Balansering', 'Equilibratura'],
    [
      10,
      3,
      'Turn on Rim',
      'Auf Felge drehen',
      'Giro en llanta',
      'Retournement sur jante',
      'Vändning på fälg',
      'Inversione sul cerchio',
    ],
    [
      12,
      3,
      '30 Minute Retorque',
      'Nachziehen nach 30 Minuten',
      'Reapriete a los 30 minutos',
      'Resserrage après 30 minutes',
      'Efterdragning 30 minuter',
      'Riserraggio a 30 minuti',
    ],
    [
      16,
      2,
      'Valve Extension',
      'Ventilverlängerung',
      'Extensión de válvula',
      'Rallonge de valve',
      'Ventilförlängning',
      'Prolunga valvola',
    ],
    [17, 2, 'Valve', 'Ventil', 'Válvula', 'Valve', 'Ventil', 'Valvola'],
    [19, 2, 'Flap', 'Wulstband', 'Protector', 'Flap', 'Fälgband', 'Protettore'],
    [20, 2, 'Tube', 'Schlauch', 'Cámara', 'Chambre à air', 'Slang', "Camera d'aria"],
    [23, 2, 'Wheel', 'Rad', 'Rueda', 'Roue', 'Hjul', 'Ruota'],
    [
      24,
      2,
      'Supply Only Tyre',
      'Nur gelieferter Reifen',
      'Neumático suministrado',
      'Pneu fourni seul',
      'Levererat däck',
      'Pneumatico fornito',
    ],
    [25, 1, 'Swap', 'Tausch', 'Cambio de posición', 'Permutation', 'Byte', 'Scambio'],
    [26, 1, 'Repair', 'Reparatur', 'Reparación', 'Réparation', 'Reparation', 'Riparazione'],
    [
      27,
      1,
      'Quick Inspection',
      'Schnellinspektion',
      'Inspección rápida',
      'Inspection rapide',
      'Snabbinspektion',
      'Ispezione rapida',
    ],
  ] as const
).map(([WorkTypeId, ClassificationId, ...texts]) => ({ WorkTypeId, ClassificationId, ...described(texts) }))

/**
 * The id is the place plus one: "Worn" is 1, "Swap" is 7 and "Other" is 14. A new reason belongs
 * at the end, because one in the middle would shift the ids after it, and work items that hold an
 * older id would then show another reason.
 */
export const removalReasons = [
  ['Worn', 'Abgefahren', 'Desgastado', 'Usé', 'Slitet', 'Usurato'],
  ['Puncture', 'Panne', 'Pinchazo', 'Crevaison', 'Punktering', 'Foratura'],
  [
    'Irregular wear',
    'Ungleichmäßiger Verschleiß',
    'Desgaste irregular',
    "Défaut d'usure",
    'Ojämnt slitage',
    'Usura irregolare',
  ],
  [
    'Side wall damage',
    'Seitenwandschaden',
    'Daño en el flanco',
    'Flanc endommagé',
    'Skada på sidan',
    'Danno al fianco',
  ],
  ['Run flat', 'Platt gefahren', 'Rodado sin aire', 'Roulé à plat', 'Kört utan luft', 'Marcia a terra'],
  [
    'Tread separation',
    'Laufflächenablösung',
    'Separación de la banda',
    'Décollement de la bande',
    'Slitbanan lossnar',
    'Distacco del battistrada',
  ],
  ['Swap', 'Tausch', 'Cambio', 'Permutation', 'Byte', 'Scambio'],
  ['Recall', 'Rückruf', 'Retirada', 'Rappel', 'Återkallelse', 'Richiamo'],
  ['Bead damage', 'Wulstschaden', 'Daño en el talón', 'Talon endommagé', 'Vulstskada', 'Danno al tallone'],
  ['Age', 'Alter', 'Antigüedad', 'Âge', 'Ålder', 'Età'],
  ['Vandalism', 'Vandalismus', 'Vandalismo', 'Vandalisme', 'Skadegörelse', 'Vandalismo'],
  ['Cut', 'Schnitt', 'Corte', 'Coupure', 'Skärskada', 'Taglio'],
  ['Legal limit', 'Gesetzliche Grenze', 'Límite legal', 'Limite légale', 'Laglig gräns', 'Limite legale'],
  ['Other', 'Sonstiges', 'Otro', 'Autre', 'Annat', 'Altro'],
].map((texts, place) => ({ RemovalReasonIndexId: place + 1, ...described(texts) }))

/**
 * Numbered by place like the removal reasons, from "Scrap" as 1 to "Repair" as 4.
 */
export const casingDestinations = [
  ['Scrap', 'Verschrotten', 'Desecho', 'Mise au rebut', 'Skrot', 'Rottame'],
  ['Retread', 'Runderneuern', 'Recauchutado', 'Rechapage', 'Regummering', 'Ricostruzione'],
  [
    'Return to customer',
    'Zurück an den Kunden',
    'Devolver al cliente',
    'Retour au client',
    'Åter till kunden',
    'Restituire al cliente',
  ],
  ['Repair', 'Reparieren', 'Reparar', 'À réparer', 'Reparation', 'Da riparare'],
].map((texts, place) => ({ CasingDestinationId: place + 1, ...described(texts) }))

/**
 * The flag comes first in a row, and the rest are the six texts for `described`. Czech and Polish
 * lie outside those six, so both repeat the English text. Only "Other", with id 3, allows a
 * comment.
 */
export const rejectionTypes = (
  [
    [false, 'Off duty', 'Nicht im Dienst', 'Fuera de servicio', 'Hors service', 'Ej i tjänst', 'Fuori servizio'],
    [false, 'No stock', 'Kein Bestand', 'Sin existencias', 'Pas de stock', 'Slut i lager', 'Nessuna scorta'],
    [true, 'Other', 'Sonstiges', 'Otro', 'Autre', 'Annat', 'Altro'],
  ] as const
).map(([AllowsComment, ...texts], place) => ({
  RejectionTypeId: place + 1,
  AllowsComment,
  ...described(texts),
  Description_cz: texts[0],
  Description_pl: texts[0],
}))

/**
 * Turns plain texts into rows numbered from 1, under the two property names given: the first work
 * priority becomes `WorkPriorityId` 1 with `Name` "Now". The names are computed keys of a generic
 * type, so the rows are typed with a string index, and the compiler doesn't catch a misspelt
 * property when a row is read.
 */
const named = <Id extends string, Name extends string>(id: Id, name: Name, texts: string[]) =>
  texts.map((text, place) => ({ [id]: place + 1, [name]: text }))

/**
 * The order is fixed by code elsewhere: `sampleJobs` treats 3 as supply only, 4 as an audit and 5
 * as an inspection, and it draws its types from 1 to 6. `riskQuestionJobTypes` also names types by
 * number.
 */
export const jobTypes = named('JobTypeId', 'Description', [
  'Breakdown',
  'Scheduled Work',
  'Supply Only',
  'Fleet Audit',
  'Fleet Inspection',
  'Vehicle Off Road',
])
/**
 * The lists made by `named` have one English text for each row and no translations.
 */
export const extensionTypes = named('ExtensionTypeId', 'ExtensionType', ['Metal', 'Plastic', 'Braided'])
/**
 * Shares the property name `Condition` with `siteConditions`, so only the name of the id tells
 * rows of the two lists apart.
 */
export const tyreConditions = named('KorvelTyreConditionId', 'Condition', ['Good', 'Fair', 'Worn', 'Dangerous'])
export const damageReasons = named('KorvelDamageReasonId', 'Reason', [
  'Nail',
  'Kerb',
  "Driver's error",
  'Debris',
  'Unknown',
])
export const siteConditions = named('KorvelSiteConditionId', 'Condition', [
  'Dry hard standing',
  'Wet',
  'Ice',
  'Soft ground',
  'Live carriageway',
])
export const workPriorities = named('WorkPriorityId', 'Name', ['Now', 'This week', 'Next service'])
/**
 * The double quotes belong to the third text, so JSON has to escape them.
 */
export const repairTypes = named('KorvelRepairTypeId', 'RepairType', ['Plug', 'Patch', '"Mushroom" plug'])
export const followUpOptions = named('KorvelFollowUpWorkOptionId', 'Name', [
  'Replace tyre',
  'Align axle',
  'Inspect again',
])

/**
 * `ReasonId` counts through the whole list and doesn't start again for each status: "Waiting for
 * vehicle" is reason 4, and the only one for status 24. Status 23 has the reasons 1 to 3, and 25
 * has 5 and 6.
 */
export const statusReasons = (
  [
    [23, 'Traffic'],
    [23, "Previous job's delay"],
    [23, 'Weather'],
    [24, 'Waiting for vehicle'],
    [25, 'Extra work found'],
    [25, 'Seized nuts'],
  ] as const
).map(([AssociatedStatusTypeId, ReasonName], place) => ({ ReasonId: place + 1, ReasonName, AssociatedStatusTypeId }))

/**
 * For each field of a wheel position and each type of vehicle: 0 is a mandatory field, 1 an optional and 2 a hidden
 * one.
 */
const fieldRules = {
  // Truck, Van, Agricultural, Trailer, Plant
  Barcode: [1, 2, 2, 1, 2],
  Brand: [0, 0, 0, 0, 0],
  NewOrRemould: [0, 1, 1, 0, 1],
  Pattern: [0, 2, 1, 0, 1],
  Pressure: [1, 1, 1, 1, 1],
  Regrooved: [1, 2, 2, 1, 2],
  SerialNumber: [0, 2, 1, 0, 1],
  Size: [0, 0, 0, 0, 0],
  ThirtyMinReTorque: [0, 2, 2, 0, 2],
  TorqueTagNumber: [1, 2, 2, 1, 2],
  TorqueWrenchNumber: [1, 1, 2, 1, 1],
  TorquedTo: [0, 0, 1, 0, 1],
  TreadDepthInner: [1, 2, 1, 1, 1],
  TreadDepthMiddle: [0, 0, 0, 0, 0],
  TreadDepthOuter: [1, 2, 1, 1, 1],
  WheelRemoved: [0, 0, 1, 0, 1],
  DamageSize: [0, 1, 1, 0, 1],
  DamageReason: [0, 1, 1, 0, 1],
  TyreCondition: [1, 2, 1, 1, 0],
  TyreServiceable: [1, 1, 1, 1, 0],
  Load: [0, 0, 1, 0, 2],
  Speed: [0, 0, 1, 0, 2],
  DotNo: [1, 1, 2, 1, 2],
  PlyRating: [2, 2, 1, 2, 0],
  PressureAfter: [1, 1, 1, 1, 1],
  RepairType: [0, 0, 1, 0, 1],
}
/**
 * Adds one column of `fieldRules` to each type. The column is picked by the place in this list and
 * not by `VehicleTypeId`, so the order here must match the order of the columns. Van is at place
 * 1, which makes `Barcode` 2 (hidden), `Size` 0 (mandatory) and `Pressure` 1 (optional). A sixth
 * type needs a sixth number in every rule, or its fields would be undefined and drop out of the
 * JSON.
 */
export const vehicleTypes = (
  [
    [1, 'Truck'],
    [2, 'Van'],
    [3, 'Agricultural'],
    [4, 'Trailer'],
    [5, 'Plant'],
  ] as const
).map(([VehicleTypeId, VehicleTypeName], place) => ({
  VehicleTypeId,
  VehicleTypeName,
  ...Object.fromEntries(Object.entries(fieldRules).map(([field, rules]) => [field, rules[place]])),
}))

/**
 * These five numbers are the kinds of answer, and they leave this module as `QuestionType`.
 * Renumbering them changes the data that the app gets, even though the questions below only use
 * the names.
 */
const Text = 0
const Count = 1
const YesOrNo = 2
const Mileage = 3
/**
 * One question can ask for both, as the one about damage does: whether there is any, and where.
 * The nine questions are ordered by `length - place`, so the first row gets 9 and the last gets 1,
 * and a new row raises the numbers of the rows before it.
 */
const YesOrNoWithText = 4
/** The questions with the highest `QuestionOrder` come first. */
export const vehicleCheckQuestions = (
  [
    [true, true, 'Mileage', false, Mileage],
    [true, false, 'Are all lights working?', false, YesOrNo],
    [true, false, 'Is the compressor secure?', true, YesOrNo],
    [true, false, 'How many wheel chocks are on the van?', false, Count],
    [true, true, 'Is anything on the van damaged, and where?', false, YesOrNoWithText],
    [true, false, 'Who drove the van before you?', false, Text],
    [true, false, 'Are you fit to drive?', false, YesOrNo],
    [false, true, 'Has the van been cleaned?', true, YesOrNo],
    [false, true, "What does the van's kit lack?", false, Text],
  ] as const
).map(([Question_IsStart, Question_IsEnd, QuestionText, RequiresImage, QuestionType], place, { length }) => ({
  KorvelQuestionId: place + 1,
  QuestionText,
  Question_IsStart,
  Question_IsEnd,
  QuestionOrder: length - place,
  RequiresImage,
  QuestionType,
}))

/**
 * A row holds the type, the parent question, whether "no" is a valid answer, and the text. The
 * parent is an id in this same list, which is the place plus one: the load board question has
 * parent 2, "Is the ground soft?". Moving or inserting rows therefore means correcting that number
 * too. "Yes" is valid for all of them, while "no" isn't for the first and the third.
 */
export const riskQuestions = (
  [
    [1, null, false, 'Is the vehicle in a safe place?'],
    [1, null, true, 'Is the ground soft?'],
    [1, 2, false, 'Is a load board in use?'],
    [1, null, true, "Is the driver's key held?"],
    [2, null, true, 'Passing traffic'],
    [2, null, true, 'Raised vehicle'],
  ] as const
).map(([Type, ParentQuestionId, IsNoValid, Content], place) => ({
  RiskAssessmentQuestionId: place + 1,
  Content,
  Type,
  IsMandatory: true,
  IsYesValid: true,
  IsNoValid,
  ParentQuestionId,
}))
/**
 * Pairs each of three job types with all six questions, which gives 18 rows. A parent and its
 * child question so appear under the same types. Job types 3, 5 and 6 get no rows.
 */
export const riskQuestionJobTypes = [1, 2, 4].flatMap(JobTypeId =>
  riskQuestions.map(({ RiskAssessmentQuestionId }) => ({ RiskAssessmentQuestionId, JobTypeId })),
)

/**
 * Plain values that nothing in this module reads. `DefaultVehicleTypeId` has to be an id from
 * `vehicleTypes`, where 1 is "Truck". Additional photos are enabled without being mandatory, and
 * both `ShowQuestions` flags are off although `vehicleCheckQuestions` has entries for the start
 * and for the end.
 */
export const companySettings = {
  CompanyHasLiveStock: false,
  LocationHasLiveStock: false,
  EnableStockChecks: true,
  AdditionalStatusUpdates: true,
  AdditionalPhotosEnabled: true,
  AdditionalPhotosMandatory: false,
  RiskAssessmentEnabled: true,
  EnableVehicleTypes: true,
  EnableGallery: true,
  TyreReportEnabled: true,
  RetorqueValidation: true,
  EnableAdditionalEmailDestinations: true,
  ShowQuestions_Start: false,
  ShowQuestions_End: false,
  DefaultVehicleTypeId: 1,
}
