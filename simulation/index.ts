export { describeVisit } from './describe';
export { judgeVisit, type Verdict } from './judge';
export { partFiles, readPlayerScript } from './player-script';
export { makeRandomPlan } from './random-plan';
export { playVisit } from './visit';
