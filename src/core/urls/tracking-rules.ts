// Query parameters that only reveal who shared a link and where. Names are in lower case.

export interface TrackingRule {
  /** Domains, including all their subdomains. */
  readonly hosts: readonly string[];
  readonly matchHost?: (host: string) => boolean;
  readonly params: readonly string[];
  readonly prefixes?: readonly string[];
  /** The short path of the same page, if the service has one. */
  readonly canonical?: (url: URL) => { readonly pathname: string; readonly dropQuery: boolean } | undefined;
}

export const GLOBAL_TRACKING_PARAMS: ReadonlySet<string> = new Set(
  words(`fbclid gclid gclsrc dclid gbraid wbraid gad_source gad_campaignid srsltid msclkid twclid ttclid yclid ymclid
    ysclid igshid igsh epik irclickid cjevent rdt_cid sc_cid wickedid s_kwcid ef_id mkwid pcrid zanpid ranmid raneaid
    ransiteid mc_cid mc_eid mkt_tok __s _hsenc _hsmi __hsfp __hssc __hstc hsctatracking trk_contact trk_msg trk_module
    trk_sid _openstat icid ncid cmpid campid guccounter guce_referrer guce_referrer_sig`),
);
export const GLOBAL_TRACKING_PREFIXES = words('utm_ pk_ piwik_ matomo_ mtm_ hsa_ vero_ oly_');

/** Only the first rule that matches a host applies. */
export const TRACKING_PARAM_RULES: readonly TrackingRule[] = [
  {
    hosts: words('youtube.com youtu.be youtube-nocookie.com youtubekids.com'),
    params: words(`si pp feature ab_channel kw source_ve_path embeds_referring_euri embeds_referring_origin embeds_euri
      embeds_origin themerefresh app`),
  },
  { hosts: words('x.com twitter.com'), params: words('s t src ref_src ref_url cxt tw_p') },
  {
    hosts: words('facebook.com fb.com fb.watch'),
    params: words(`ref refsrc hrc _rdr dti app sfnsn idorvanity wtsid rdid paipv eid comment_tracking action_history
      tracking video_source referral_code referral_story_type`),
    prefixes: words('__tn__ __cft__ _ft_ _nc_'),
  },
  { hosts: words('instagram.com'), params: words('source') },
  {
    hosts: words('tiktok.com'),
    params: words(`is_from_webapp sender_device sender_web_id web_id _r _t u_code preview_pb share_app_id share_item_id
      share_link_id share_author_id social_share_type tt_from source timestamp enter_from enter_method checksum
      sec_user_id ug_btm`),
  },
  {
    hosts: words('reddit.com redd.it'),
    params: words(`share_id correlation_id ref ref_source rdt chainedposts post_fullname $deep_link $original_url
      _branch_match_id _branch_referrer`),
  },
  {
    hosts: words(`amazon.com amazon.co.uk amazon.de amazon.fr amazon.it amazon.es amazon.ca amazon.com.au amazon.co.jp
      amazon.in amazon.com.br amazon.com.mx amazon.nl amazon.se amazon.pl amazon.com.tr amazon.sg`),
    params: words(`ref psc qid sr sprefix crid th _encoding smid dib dib_tag content-id linkcode tag ascsubtag creative
      creativeasin linkid camp`),
    prefixes: words('pd_rd_ pf_rd_ ref_'),
    canonical: amazonProductPath,
  },
  { hosts: words('spotify.com spotify.link'), params: words('si nd _branch_match_id _branch_referrer') },
  { hosts: words('apple.com'), params: words('at ct uo ls itscg itsct app') },
  { hosts: words('soundcloud.com'), params: words('si ref') },
  { hosts: words('twitch.tv'), params: words('tt_content tt_medium sr') },
  {
    hosts: words('bilibili.com b23.tv'),
    params: words(`spm_id_from from_source from_spmid share_source share_medium share_plat share_session_id share_tag
      unique_k vd_source buvid is_story_h5 plat_id bbid ts timestamp mid`),
  },
  {
    hosts: words('linkedin.com'),
    params: words(`trk trkinfo traceid trackingid originalsubdomain refid midtoken midsig ebp li_fat_id licu lipi
      lici`),
  },
  { hosts: words('medium.com'), params: words('source sk gi') },
  {
    hosts: words('substack.com'),
    params: words('r showwelcome triedredirect triggershare isfreemail post_id publication_id'),
  },
  {
    hosts: words('google.com'),
    matchHost: isGoogleHost,
    params: words('ved ei usg sa source oq aqs sourceid client sclient uact sxsrf iflsig gws_rd bih biw dpr'),
    prefixes: words('gs_'),
  },
  {
    hosts: words('ebay.com ebay.co.uk ebay.de ebay.fr ebay.it ebay.es ebay.ca ebay.com.au'),
    params: words('_trkparms _trksid hash amdata mkevt mkcid mkrid campid customid toolid ul_noapp'),
  },
  {
    hosts: words('aliexpress.com aliexpress.us'),
    params: words('spm scm scm_id scm-url pvid btsid ws_ab_test gatewayadapt srcsns businesstype curpageloguid'),
    prefixes: words('aff_ pdp_ algo_'),
  },
  {
    hosts: words('etsy.com'),
    params: words('click_key click_sum ref frs sts organic_search_click plkey'),
    prefixes: words('ga_'),
  },
  { hosts: words('walmart.com'), params: words('from sid adsredirect classtype'), prefixes: words('ath') },
  { hosts: words('target.com'), params: words('preselect lnk clkid afid ref') },
  { hosts: words('imdb.com'), params: words('ref_ pf_rd_p pf_rd_r') },
  { hosts: words('steampowered.com steamcommunity.com'), params: words('snr') },
  {
    hosts: words('bandcamp.com'),
    params: words('from search_item_id search_page_id search_rank search_sig label'),
  },
  { hosts: words('pinterest.com'), params: words('nic_v1 nic_v2 nic_v3 sender') },
];

/** The search service under any of its national domains. */
function isGoogleHost(host: string): boolean {
  return /(^|\.)google(\.[a-z]{2,3})+$/.test(host);
}

function amazonProductPath({ pathname }: URL) {
  const code = /\/(?:dp|gp\/product|gp\/aw\/d)\/([A-Za-z0-9]{10})(?:\/|$)/.exec(pathname)?.[1];
  return code ? { pathname: `/dp/${code}`, dropQuery: true } : undefined;
}

function words(text: string): string[] {
  return text.split(/\s+/);
}
