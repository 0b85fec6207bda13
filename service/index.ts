export { sampleVideoId } from './catalogue';
export { HostPageServer } from './host-page-server';
export { LocalService } from './local-service';
export { openRealService } from './real-service';
