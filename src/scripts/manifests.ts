/** Reads manifests: files that list a video's formats. This script loads for videos that have one. */
import { setManifestReaders } from '../media/manifest/manifest-readers';
import { readMpd, readPeriod } from '../media/manifest/mpd-parser';

setManifestReaders({ readMpd, readPeriod });
