import { realAddresses } from './addresses';
import { makeCertificate } from './certificate';
import { HostPageServer } from './host-page-server';
import { LocalService, type ServiceSettings } from './local-service';

/** The service and a site that embeds the player, at the addresses that a player of production knows. */
export interface RealService {
  service: LocalService;
  host: HostPageServer;
  /** With these Chromium finds them there. */
  browserArgs: string[];
}

const hostName = 'app.example';

export async function openRealService(settings: ServiceSettings): Promise<RealService> {
  const { fingerprint, ...tls } = makeCertificate();
  const service = new LocalService({ ...settings, tls, origin: realAddresses.pages });
  const host = new HostPageServer(settings.buildDir, service, { tls, origin: `https://${hostName}` });
  await Promise.all([service.listen(), host.listen()]);
  return {
    service,
    host,
    browserArgs: [
      // Whatever else a page asks for shows in the service's record.
      `--host-resolver-rules=MAP ${hostName} ${host.address}, MAP * ${service.address}`,
      `--ignore-certificate-errors-spki-list=${fingerprint}`,
    ],
  };
}
