import type { MediaSettings } from './media';
import type { NetworkSettings, Speed } from './network';
import type { ServiceSettings } from './service';
import type { VisitPlan } from './visit';

export interface PlanChanges extends Partial<Omit<VisitPlan, 'network' | 'media' | 'service'>>, Partial<MediaSettings> {
  /** A speed in kbit/s for the whole visit, or the speeds from these seconds on. */
  network?: number | Record<number, number>;
  delay?: NetworkSettings['delay'];
  burst?: NetworkSettings['burst'];
  service?: Partial<ServiceSettings>;
}

/** Makes the plan of a visit: a video in 1080p on a fast network, except for these changes. */
export function makePlan({ network = 50_000, service, ...changes }: PlanChanges): VisitPlan {
  const { burst = 0, delay = 40, seed = 1, ...rest } = changes;
  const { segmentSeconds = 4, size = 1, smallest = 0.8, surplus = 0, sizes, ...others } = rest;
  const steps = typeof network === 'number' ? { 0: network } : network;
  const speeds: Speed[] = Object.entries(steps).map(([from, kbps]) => ({ from: Number(from), kbps }));
  return {
    seed,
    quality: 'hd1080',
    seconds: 60,
    actions: [],
    ...others,
    network: { speeds, delay, burst },
    media: { segmentSeconds, size, smallest, sizes, surplus, seed },
    service: { kind: 'recorded', length: 300, age: 400, lost: [], faults: [], ...service },
  };
}
