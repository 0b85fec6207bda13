import { MeasurementPass } from './measurement-pass';
import { MethodSelection } from './method-selection';
import { PageGeometry } from './page-geometry';
import { ViewabilityState } from './viewability-state';
import { ViewabilityTracker } from './viewability-tracker';

/** The measurement of one page. Its parts reach each other through it. */
export class Measurement {
  readonly state = new ViewabilityState();
  readonly geometry = new PageGeometry(this);
  readonly methods = new MethodSelection(this);
  readonly pass = new MeasurementPass(this);
  readonly tracker = new ViewabilityTracker(this);
}
