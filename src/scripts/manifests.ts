/** What reads manifests, as a script that comes for videos that have one to fetch. */
import { setManifestReaders } from '../media/manifest/manifest-readers';
import { readMpd, readPeriod } from '../media/manifest/mpd-parser';

setManifestReaders({ readMpd, readPeriod });
