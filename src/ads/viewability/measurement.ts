import { MeasurementPass } from './measurement-pass';
import { MethodSelection } from './method-selection';
import { PageGeometry } from './page-geometry';
import { ViewabilityState } from './viewability-state';
import { ViewabilityTracker } from './viewability-tracker';

/** Measures how much of the page's ads is seen. The parts use each other through this object. */
export class Measurement {
  readonly state = new ViewabilityState();
  readonly geometry = new PageGeometry(this);
  readonly methods = new MethodSelection(this);
  readonly pass = new MeasurementPass(this);
  readonly tracker = new ViewabilityTracker(this);
}
