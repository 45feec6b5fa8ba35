// Whether an address belongs to a site: text alone can't tell `https://cloud.example` from `https://cloud.example.evil`.

export const isOnSite = (address: string, site: string) =>
  URL.canParse(address) && URL.canParse(site) && new URL(address).origin === new URL(site).origin;
