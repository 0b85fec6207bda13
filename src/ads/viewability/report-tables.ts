import { encodeReport, type ReportRecord } from './report-encoding';

type FieldReader = (record: ReportRecord) => unknown;

/**
 * A field of a report. The value comes from the given source or, if there is none, from the record's field of the same
 * name.
 */
type ReportField = string | readonly [key: string, source: string | FieldReader];

/** The texts of a report, one for each kind of tracking address. */
export interface ReportStrings {
  readonly viewability: string;
  readonly norbixViewability: string;
  readonly moatInit: string;
  readonly moatViewability: string;
  readonly integralAdsViewability: string;
  readonly doubleVerifyViewability: string;
}

/**
 * Numbers of the events whose reports describe the last quarter: the end of each quarter, a skip, and leaving the ad.
 * `undefined` stands for a report without an event.
 */
const quartileEvents: readonly unknown[] = [undefined, 1, 2, 3, 4, 8, 16];

const gated =
  (key: string): FieldReader =>
  (record) =>
    quartileEvents.includes(record.e) ? record[key] : undefined;

const fieldReaderOrZero =
  (key: string): FieldReader =>
  (record) =>
    record[key] ?? 0;

/** Picks the values for 100 %, 50 % and 0 % from those for all five thresholds. */
const pickThresholds = (list: unknown) => (list as number[] | undefined)?.filter((_, index) => index % 2 === 0);

const selected =
  (key: string): FieldReader =>
  (record) =>
    pickThresholds(record[key]);

const cumulativeTos: FieldReader = ({ tos }) => {
  let sum = 0;
  return pickThresholds((tos as number[] | undefined)?.map((time) => (sum += time)));
};

const constant =
  (value: string): FieldReader =>
  () =>
    value;

const fullTable: readonly ReportField[] = [
  ...['sv', 'cb', 'e', 'nas', 'msg', 'if', 'sdk', 'p', 'tos', 'mtos', 'mcvt', 'ps', 'scs', 'bs', 'pt', 'vht', 'mut'],
  ...['a', 'ft', 'dft', 'at', 'dat', 'as', 'vpt', 'gmm', 'std', 'efpf', 'swf', 'nio', 'px', 'nnut', 'vmer', 'vmmk'],
  ...['vmiec', 'nmt', 'tcm', 'bt', 'pst', 'vpaid', 'dur', 'vmtime', 'dtos', 'dtoss', 'dvs', 'dfvs', 'dvpt', 'fmf'],
  ...['vds', 'is', 'i0', 'i1', 'i2', 'i3', 'ic', 'cs', 'c', 'mc', 'nc', 'mv', 'nv'],
  ['qmt', gated('qmtos')],
  ['qnc', gated('qnc')],
  ['qmv', gated('qmv')],
  ['qnv', gated('qnv')],
  ...['raf', 'rafc', 'lte', 'ces', 'tth', 'femt', 'femvt', 'emc', 'emuc', 'emb', 'avms', 'nvat', 'qi', 'psm', 'psv'],
  ...['psfv', 'psa', 'pnk', 'pnc', 'pnmm', 'pns', 'ptlt'],
  ['dc_rfl', 'urlsigs'],
  ['pngs', 'pings'],
  ...['obd', 'veid', 'ssb'],
];

const shortTable: readonly ReportField[] = [
  ...['atos', 'amtos'],
  ['avt', ({ atos }) => (atos as number[] | undefined)?.[2]],
  ...['davs', 'dafvs', 'dav'],
  ['ss', fieldReaderOrZero('ss')],
  't',
];

const moatTable: readonly ReportField[] = [
  ['c', fieldReaderOrZero('c')],
  'at',
  ['atos', selected('atos')],
  ['ta', ({ tth }) => (tth === undefined ? '1' : undefined)],
  ...['a', 'dur', 'p'],
  ['tos', cumulativeTos],
  ['j', 'dom'],
  ['mtos', selected('mtos')],
  ...['gmm', 'gdr'],
  ['ss', fieldReaderOrZero('ss')],
  ['vsv', constant('w2')],
  't',
];

const integralAdsTable: readonly ReportField[] = [
  'a',
  ['tos', cumulativeTos],
  'at',
  ['c', fieldReaderOrZero('c')],
  ['mtos', selected('mtos')],
  ...['dur', 'fs', 'p', 'vpt'],
  ['vsv', constant('ias_w2')],
  ...['dom', 'gmm', 'gdr', 't'],
];

/** For the last quarter: whether the whole ad was always visible, whether half of it was, and whether any part was. */
const quartileViews: FieldReader = ({ qnc }) =>
  typeof qnc === 'number' ? [1, 0.5, 0].map((threshold) => Number(qnc > 0 && qnc >= threshold)) : undefined;

const doubleVerifyTable: readonly ReportField[] = [
  ['tos', cumulativeTos],
  'at',
  ['c', fieldReaderOrZero('c')],
  ['mtos', selected('mtos')],
  ...['p', 'vpt'],
  ['vsv', constant('dv_w4')],
  ...['gmm', 'gdr', 'dom', 't', 'mv'],
  ['qmpt', selected('qmtos')],
  ['qvs', quartileViews],
  'qmv',
  ['qa', 'qas'],
  'a',
];

/** Builds a text with the fields that the table lists, in the table's order. */
export function serializeReport(record: ReportRecord, table: readonly ReportField[]): string {
  const output: ReportRecord = {};
  for (const field of table) {
    const [key, source] = typeof field === 'string' ? [field, field] : field;
    output[key] = typeof source === 'string' ? record[source] : source(record);
  }
  return encodeReport(output);
}

export const emptyReport: ReportStrings = {
  viewability: '',
  norbixViewability: '',
  moatInit: '',
  moatViewability: '',
  integralAdsViewability: '',
  doubleVerifyViewability: '',
};

/** Builds the text that ad servers get. */
export const serializeFullReport = (record: ReportRecord) => serializeReport(record, fullTable);

/** Builds all texts of a report. */
export function serialize(record: ReportRecord): ReportStrings {
  return {
    ...emptyReport,
    viewability: serializeFullReport(record),
    norbixViewability: serializeReport(record, shortTable),
    moatViewability: serializeReport(record, moatTable),
    integralAdsViewability: serializeReport(record, integralAdsTable),
    doubleVerifyViewability: serializeReport(record, doubleVerifyTable),
  };
}
