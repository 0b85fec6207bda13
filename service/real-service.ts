import { realAddresses } from './addresses';
import { makeCertificate } from './certificate';
import { HostPageServer } from './host-page-server';
import { LocalService, type ServiceSettings } from './local-service';

/** The service and a site that embeds the player, at the addresses that a production player uses. */
export interface RealService {
  service: LocalService;
  host: HostPageServer;
  /** With these arguments, Chromium finds the service and the site at their addresses. */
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
      // All other hosts lead to the service, which records whatever a page requests.
      `--host-resolver-rules=MAP ${hostName} ${host.address}, MAP * ${service.address}`,
      `--ignore-certificate-errors-spki-list=${fingerprint}`,
    ],
  };
}
