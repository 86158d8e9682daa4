/*
 * Answers questions about names of time zones from constant tables: the offset in seconds, the
 * spelling, and the region whose clocks an abbreviation follows. The four functions at the end all
 * go through Find, which walks one table from the top and stops at the first row that lists the
 * name. Zones and Abbreviations cannot be merged, since they disagree: IST is 19800 in the one and
 * 7200 in the other, and MET is 7200 and 3600. No function takes a date, so an offset is the same
 * for January and July. An unlisted name raises nothing here.
 */
#include "pg/values/TimeZones.h"

#include "pg/values/TextScan.h"

namespace {

// One value with the names that share it, in a single string with a blank between them. Where a
// string is written in several pieces, they are joined with nothing added, so a piece that is
// followed by another has to end in a blank. Without the one behind Africa/Dakar, that name and
// Africa/Freetown would run together into one word. T is int for offsets and std::string_view for
// regions. The tables fill a row by position and Find takes it apart by position, so Value has to
// stay in front of Names.
template <class T> struct Row {
    T Value;
    std::string_view Names;
};

// In seconds east of UTC. Regions have the offset of a summer day in the north, abbreviations the one they denote.
// What is looked for most comes first.
// clang-format off
constexpr Row<int> Zones[] = {
    {0, "GMT UTC +00 -00 Africa/Abidjan Africa/Accra Africa/Bamako Africa/Banjul Africa/Bissau Africa/Conakry Africa/Dakar "
     "Africa/Freetown Africa/Lome Africa/Monrovia Africa/Nouakchott Africa/Ouagadougou Africa/Sao_Tome Africa/Timbuktu "
     "America/Danmarkshavn America/Scoresbysund Atlantic/Azores Atlantic/Reykjavik Atlantic/St_Helena Etc/GMT Etc/GMT+0 "
     "Etc/GMT-0 Etc/GMT0 Etc/Greenwich Etc/UCT Etc/Universal Etc/UTC Etc/Zulu Factory GMT+0 GMT-0 GMT0 Greenwich Iceland LMT "
     "UCT Universal Zulu"},
    {-43200, "-12 Etc/GMT+12"},
    {-39600, "-11 Etc/GMT+11 Pacific/Midway Pacific/Niue Pacific/Pago_Pago Pacific/Samoa SST US/Samoa"},
    {-36000, "-10 Etc/GMT+10 HST Pacific/Honolulu Pacific/Johnston Pacific/Rarotonga Pacific/Tahiti US/Hawaii"},
    {-34200, "-0930 Pacific/Marquesas"}, {-32400, "-09 America/Adak America/Atka Etc/GMT+9 HDT Pacific/Gambier US/Aleutian"},
    {-28800, "-08 AKDT America/Anchorage America/Juneau America/Metlakatla America/Nome America/Sitka America/Yakutat "
     "Etc/GMT+8 Pacific/Pitcairn PST US/Alaska"},
    {-25200, "-07 America/Creston America/Dawson America/Dawson_Creek America/Ensenada America/Fort_Nelson "
     "America/Hermosillo America/Los_Angeles America/Phoenix America/Santa_Isabel America/Tijuana America/Vancouver "
     "America/Whitehorse Canada/Pacific Canada/Yukon Etc/GMT+7 Mexico/BajaNorte MST PDT PST8PDT US/Arizona US/Pacific"},
    {-21600, "-06 America/Belize America/Boise America/Cambridge_Bay America/Chihuahua America/Costa_Rica America/Denver "
     "America/Edmonton America/El_Salvador America/Guatemala America/Inuvik America/Managua America/Mazatlan America/Ojinaga "
     "America/Regina America/Shiprock America/Swift_Current America/Tegucigalpa America/Yellowknife Canada/Mountain "
     "Canada/Saskatchewan Chile/EasterIsland CST Etc/GMT+6 MDT Mexico/BajaSur MST7MDT Navajo Pacific/Easter "
     "Pacific/Galapagos US/Mountain"},
    {-18000, "-05 America/Atikokan America/Bahia_Banderas America/Bogota America/Cancun America/Cayman America/Chicago "
     "America/Coral_Harbour America/Eirunepe America/Guayaquil America/Indiana/Knox America/Indiana/Tell_City "
     "America/Jamaica America/Knox_IN America/Lima America/Matamoros America/Menominee America/Merida America/Mexico_City "
     "America/Monterrey America/North_Dakota/Beulah America/North_Dakota/Center America/North_Dakota/New_Salem "
     "America/Panama America/Porto_Acre America/Rainy_River America/Rankin_Inlet America/Resolute America/Rio_Branco "
     "America/Winnipeg Brazil/Acre Canada/Central CDT CST6CDT EST Etc/GMT+5 Jamaica Mexico/General US/Central "
     "US/Indiana-Starke"},
    {-14400, "-04 America/Anguilla America/Antigua America/Aruba America/Asuncion America/Barbados America/Blanc-Sablon "
     "America/Boa_Vista America/Campo_Grande America/Caracas America/Cuiaba America/Curacao America/Detroit America/Dominica "
     "America/Fort_Wayne America/Grand_Turk America/Grenada America/Guadeloupe America/Guyana America/Havana "
     "America/Indiana/Indianapolis America/Indiana/Marengo America/Indiana/Petersburg America/Indiana/Vevay "
     "America/Indiana/Vincennes America/Indiana/Winamac America/Indianapolis America/Iqaluit America/Kentucky/Louisville "
     "America/Kentucky/Monticello America/Kralendijk America/La_Paz America/Louisville America/Lower_Princes America/Manaus "
     "America/Marigot America/Martinique America/Montreal America/Montserrat America/Nassau America/New_York America/Nipigon "
     "America/Pangnirtung America/Port-au-Prince America/Porto_Velho America/Port_of_Spain America/Puerto_Rico "
     "America/Santiago America/Santo_Domingo America/St_Barthelemy America/St_Kitts America/St_Lucia America/St_Thomas "
     "America/St_Vincent America/Thunder_Bay America/Toronto America/Tortola America/Virgin AST Brazil/West Canada/Eastern "
     "Chile/Continental Cuba EDT EST5EDT Etc/GMT+4 US/East-Indiana US/Eastern US/Michigan"},
    {-10800, "-03 ADT America/Araguaina America/Argentina/Buenos_Aires America/Argentina/Catamarca "
     "America/Argentina/ComodRivadavia America/Argentina/Cordoba America/Argentina/Jujuy America/Argentina/La_Rioja "
     "America/Argentina/Mendoza America/Argentina/Rio_Gallegos America/Argentina/Salta America/Argentina/San_Juan "
     "America/Argentina/San_Luis America/Argentina/Tucuman America/Argentina/Ushuaia America/Bahia America/Belem "
     "America/Buenos_Aires America/Catamarca America/Cayenne America/Cordoba America/Fortaleza America/Glace_Bay "
     "America/Goose_Bay America/Halifax America/Jujuy America/Maceio America/Mendoza America/Moncton America/Montevideo "
     "America/Paramaribo America/Punta_Arenas America/Recife America/Rosario America/Santarem America/Sao_Paulo "
     "America/Thule Antarctica/Palmer Antarctica/Rothera Atlantic/Bermuda Atlantic/Stanley Brazil/East Canada/Atlantic "
     "Etc/GMT+3"},
    {-9000, "America/St_Johns Canada/Newfoundland NDT"},
    {-7200, "-02 America/Godthab America/Miquelon America/Noronha America/Nuuk Atlantic/South_Georgia Brazil/DeNoronha "
     "Etc/GMT+2"},
    {-3600, "-01 Atlantic/Cape_Verde Etc/GMT+1"},
    {3600, "+01 Africa/Algiers Africa/Bangui Africa/Brazzaville Africa/Casablanca Africa/Douala Africa/El_Aaiun "
     "Africa/Kinshasa Africa/Lagos Africa/Libreville Africa/Luanda Africa/Malabo Africa/Ndjamena Africa/Niamey "
     "Africa/Porto-Novo Africa/Tunis Atlantic/Canary Atlantic/Faeroe Atlantic/Faroe Atlantic/Madeira BST CET Eire Etc/GMT-1 "
     "Europe/Belfast Europe/Dublin Europe/Guernsey Europe/Isle_of_Man Europe/Jersey Europe/Lisbon Europe/London GB GB-Eire "
     "Portugal WAT WEST WET"},
    {7200, "+02 Africa/Blantyre Africa/Bujumbura Africa/Cairo Africa/Ceuta Africa/Gaborone Africa/Harare Africa/Johannesburg "
     "Africa/Juba Africa/Khartoum Africa/Kigali Africa/Lubumbashi Africa/Lusaka Africa/Maputo Africa/Maseru Africa/Mbabane "
     "Africa/Tripoli Africa/Windhoek Antarctica/Troll Arctic/Longyearbyen Atlantic/Jan_Mayen CAT CEST EET Egypt Etc/GMT-2 "
     "Europe/Amsterdam Europe/Andorra Europe/Belgrade Europe/Berlin Europe/Bratislava Europe/Brussels Europe/Budapest "
     "Europe/Busingen Europe/Copenhagen Europe/Gibraltar Europe/Kaliningrad Europe/Ljubljana Europe/Luxembourg Europe/Madrid "
     "Europe/Malta Europe/Monaco Europe/Oslo Europe/Paris Europe/Podgorica Europe/Prague Europe/Rome Europe/San_Marino "
     "Europe/Sarajevo Europe/Skopje Europe/Stockholm Europe/Tirane Europe/Vaduz Europe/Vatican Europe/Vienna Europe/Warsaw "
     "Europe/Zagreb Europe/Zurich Libya MEST MET Poland SAST"},
    {7324, "KMT"},
    {10800, "+03 Africa/Addis_Ababa Africa/Asmara Africa/Asmera Africa/Dar_es_Salaam Africa/Djibouti Africa/Kampala "
     "Africa/Mogadishu Africa/Nairobi Antarctica/Syowa Asia/Aden Asia/Amman Asia/Baghdad Asia/Bahrain Asia/Beirut "
     "Asia/Damascus Asia/Famagusta Asia/Gaza Asia/Hebron Asia/Istanbul Asia/Jerusalem Asia/Kuwait Asia/Nicosia Asia/Qatar "
     "Asia/Riyadh Asia/Tel_Aviv EAT EEST Etc/GMT-3 Europe/Athens Europe/Bucharest Europe/Chisinau Europe/Helsinki "
     "Europe/Istanbul Europe/Kiev Europe/Kirov Europe/Mariehamn Europe/Minsk Europe/Moscow Europe/Nicosia Europe/Riga "
     "Europe/Simferopol Europe/Sofia Europe/Tallinn Europe/Tiraspol Europe/Uzhgorod Europe/Vilnius Europe/Volgograd "
     "Europe/Zaporozhye IDT Indian/Antananarivo Indian/Comoro Indian/Mayotte Israel MSK Turkey W-SU"},
    {14400, "+04 Asia/Baku Asia/Dubai Asia/Muscat Asia/Tbilisi Asia/Yerevan Etc/GMT-4 Europe/Astrakhan Europe/Samara "
     "Europe/Saratov Europe/Ulyanovsk Indian/Mahe Indian/Mauritius Indian/Reunion"},
    {16200, "+0430 Asia/Kabul Asia/Tehran Iran"},
    {18000, "+05 Antarctica/Mawson Asia/Aqtau Asia/Aqtobe Asia/Ashgabat Asia/Ashkhabad Asia/Atyrau Asia/Dushanbe "
     "Asia/Karachi Asia/Oral Asia/Qyzylorda Asia/Samarkand Asia/Tashkent Asia/Yekaterinburg Etc/GMT-5 Indian/Kerguelen "
     "Indian/Maldives PKT"},
    {19800, "+0530 Asia/Calcutta Asia/Colombo Asia/Kolkata IST"}, {20700, "+0545 Asia/Kathmandu Asia/Katmandu"},
    {21600, "+06 Asia/Almaty Asia/Bishkek Asia/Dacca Asia/Dhaka Asia/Kashgar Asia/Omsk Asia/Qostanay Asia/Thimbu "
     "Asia/Thimphu Asia/Urumqi Etc/GMT-6 Indian/Chagos"},
    {23400, "+0630 Asia/Rangoon Asia/Yangon Indian/Cocos"},
    {25200, "+07 Antarctica/Davis Antarctica/Vostok Asia/Bangkok Asia/Barnaul Asia/Hovd Asia/Ho_Chi_Minh Asia/Jakarta "
     "Asia/Krasnoyarsk Asia/Novokuznetsk Asia/Novosibirsk Asia/Phnom_Penh Asia/Pontianak Asia/Saigon Asia/Tomsk "
     "Asia/Vientiane Etc/GMT-7 Indian/Christmas WIB"},
    {28800, "+08 Antarctica/Casey Asia/Brunei Asia/Choibalsan Asia/Chongqing Asia/Chungking Asia/Harbin Asia/Hong_Kong "
     "Asia/Irkutsk Asia/Kuala_Lumpur Asia/Kuching Asia/Macao Asia/Macau Asia/Makassar Asia/Manila Asia/Shanghai "
     "Asia/Singapore Asia/Taipei Asia/Ujung_Pandang Asia/Ulaanbaatar Asia/Ulan_Bator Australia/Perth Australia/West AWST "
     "Etc/GMT-8 HKT Hongkong PRC ROC Singapore WITA"},
    {31500, "+0845 Australia/Eucla"},
    {32400, "+09 Asia/Chita Asia/Dili Asia/Jayapura Asia/Khandyga Asia/Pyongyang Asia/Seoul Asia/Tokyo Asia/Yakutsk "
     "Etc/GMT-9 Japan JST KST Pacific/Palau ROK WIT"},
    {34200, "ACST Australia/Adelaide Australia/Broken_Hill Australia/Darwin Australia/North Australia/South "
     "Australia/Yancowinna"},
    {36000, "+10 AEST Antarctica/DumontDUrville Antarctica/Macquarie Asia/Ust-Nera Asia/Vladivostok Australia/ACT "
     "Australia/Brisbane Australia/Canberra Australia/Currie Australia/Hobart Australia/Lindeman Australia/Melbourne "
     "Australia/NSW Australia/Queensland Australia/Sydney Australia/Tasmania Australia/Victoria ChST Etc/GMT-10 "
     "Pacific/Chuuk Pacific/Guam Pacific/Port_Moresby Pacific/Saipan Pacific/Truk Pacific/Yap"},
    {37800, "+1030 Australia/LHI Australia/Lord_Howe"},
    {39600, "+11 Asia/Magadan Asia/Sakhalin Asia/Srednekolymsk Etc/GMT-11 Pacific/Bougainville Pacific/Efate "
     "Pacific/Guadalcanal Pacific/Kosrae Pacific/Norfolk Pacific/Noumea Pacific/Pohnpei Pacific/Ponape"},
    {43200, "+12 Antarctica/McMurdo Antarctica/South_Pole Asia/Anadyr Asia/Kamchatka Etc/GMT-12 Kwajalein NZ NZST "
     "Pacific/Auckland Pacific/Fiji Pacific/Funafuti Pacific/Kwajalein Pacific/Majuro Pacific/Nauru Pacific/Tarawa "
     "Pacific/Wake Pacific/Wallis"},
    {45900, "+1245 NZ-CHAT Pacific/Chatham"},
    {46800, "+13 Etc/GMT-13 Pacific/Apia Pacific/Enderbury Pacific/Fakaofo Pacific/Kanton Pacific/Tongatapu"},
    {50400, "+14 Etc/GMT-14 Pacific/Kiritimati"},
};

// The server's own list.
constexpr Row<int> Abbreviations[] = {
    {0, "GMT UTC Z AZOST EGST UCT UT WET ZULU"}, {-39600, "NUT"}, {-36000, "CKT HST TAHT"}, {-34200, "MART"},
    {-32400, "AKST GAMT"}, {-28800, "AKDT PST"}, {-25200, "MST PDT"}, {-21600, "CST GALT MDT"},
    {-18000, "ACT CDT COT EASST EAST EST PET"}, {-14400, "AMT AST BOT EDT GYT VET"}, {-12600, "NFT NST"},
    {-10800, "ADT ARST ART BRA BRT CLST CLT FKST FKT GFT PMST PYST PYT UYT WGT"}, {-9000, "NDT"},
    {-7200, "BRST FNT PMDT UYST WGST"}, {-3600, "AZOT EGT FNST"}, {3600, "BST CET MET MEZ WAT WETDST"},
    {7200, "BDST CEST CETDST EET IST MEST MESZ METDST SAST"}, {10800, "EAT EEST EETDST FET IDT MSK VOLT"}, {12600, "IRT"},
    {14400, "AMST AZST AZT GEST GET MSD MUT RET SCT"}, {16200, "AFT"}, {18000, "MAWT MUST MVT PKT TFT TJT TMT UZT YEKT"},
    {19800, "LKT"}, {20700, "NPT"}, {21600, "ALMT BDT BTT IOT KGST KGT OMSST OMST PKST UZST XJT YEKST"}, {23400, "MMT"},
    {25200, "ALMST CXT DAVT ICT KRAST KRAT NOVST NOVT WAST"}, {28800, "AWST BNT BORT CCT HKT IRKST IRKT MYT PHT SGT ULAT WADT"},
    {31500, "ACWST"}, {32400, "AWSST JAYT JST KST PWT ULAST WDT YAKST YAKT"}, {34200, "ACST CAST"},
    {36000, "AEST CHUT DDUT KDT LIGT MPT PGT TRUT VLAST VLAT YAPT"}, {37800, "ACDT ACSST CADT LHST SADT"},
    {39600, "AEDT AESST KOST LHDT MAGST MAGT PONT VUT"}, {43200, "ANAST ANAT FJT GILT MHT NZST NZT PETST PETT TVT WAKT WFT"},
    {45900, "CHAST"}, {46800, "FJST NZDT TKT TOT"}, {49500, "CHADT"}, {50400, "LINT"},
};

// Those of them that follow the clocks of a region.
constexpr Row<std::string_view> RegionalAbbreviations[] = {
    {"America/Argentina/Buenos_Aires", "ARST ART"}, {"America/Asuncion", "PYT"}, {"America/Caracas", "VET"},
    {"America/Guyana", "GYT"}, {"America/Santiago", "CLT"}, {"Antarctica/Davis", "DAVT"}, {"Antarctica/Mawson", "MAWT"},
    {"Asia/Anadyr", "ANAST ANAT"}, {"Asia/Ashgabat", "TMT"}, {"Asia/Baku", "AZST AZT"}, {"Asia/Bishkek", "KGT"},
    {"Asia/Colombo", "LKT"}, {"Asia/Irkutsk", "IRKST IRKT"}, {"Asia/Kamchatka", "PETST PETT"},
    {"Asia/Krasnoyarsk", "KRAST KRAT"}, {"Asia/Magadan", "MAGST MAGT"}, {"Asia/Novosibirsk", "NOVST NOVT"},
    {"Asia/Omsk", "OMSST OMST"}, {"Asia/Singapore", "SGT"}, {"Asia/Tbilisi", "GEST GET"}, {"Asia/Ulaanbaatar", "ULAT"},
    {"Asia/Vladivostok", "VLAST VLAT"}, {"Asia/Yakutsk", "YAKST YAKT"}, {"Asia/Yekaterinburg", "YEKT"},
    {"Asia/Yerevan", "AMST"}, {"Atlantic/Stanley", "FKST FKT"}, {"Australia/Lord_Howe", "LHDT"}, {"Europe/Moscow", "MSK"},
    {"Europe/Volgograd", "VOLT"}, {"Indian/Chagos", "IOT"}, {"Pacific/Easter", "EASST EAST"}, {"Pacific/Fakaofo", "TKT"},
    {"Pacific/Kiritimati", "LINT"}, {"Pacific/Kosrae", "KOST"}, {"Pacific/Niue", "NUT"}, {"Pacific/Rarotonga", "CKT"},
};
// clang-format on

// What has that name, and how it is spelled there.
template <class T, std::size_t Size>
std::pair<std::optional<T>, std::string_view> Find(const Row<T> (&rows)[Size], std::string_view name) {
    // Size is deduced from the array, so a table can grow without a count to keep in step. If a
    // name stood in two rows, the upper one would win and the lower would never be reached, so a
    // new name must not be in the same table already. A name that is missing costs a walk through
    // the whole table. The value is copied into the result; for the table of regions that copy is
    // a view of a string literal, which stays valid as long as the program runs.
    for (const auto& [value, names] : rows) {
        // An empty word from FindWord means that this row does not list the name, and the search
        // goes on. PDT in Zones passes the seven rows from 0 to -28800 and stops at -25200, which
        // is returned with the word from the row. The test has to be on the word and not on the
        // value, because 0 is a real offset: GMT is found in the very first row and has it.
        if (const auto known = FindWord(names, name); !known.empty()) return {value, known};
    }
    // A miss has no value, but hands the name back as it came, so that SpellTimeZone can return
    // the second part without a test of its own. This view is of the caller's text and not of a
    // table. It must not be kept longer than that text lives, and since a caller cannot tell a hit
    // from a miss by it, the same holds for the second part of any result.
    return {std::nullopt, name};
}

}  // namespace

// Knows regions, abbreviations and numbers in the listed forms: +0530 gives 19800, but +05:30 with
// a colon is not in the table. The names in Etc have the opposite sign, so Etc/GMT+5 is -18000.
// America/New_York gives -14400 like EDT, for a winter date too, while EST gives -18000. A caller
// must test whether there is a value and not whether it differs from 0, which is the offset of
// UTC. ReadPersonsTime hands this function to its scanners as ZoneByName.
std::optional<int> FindTimeZone(std::string_view name) { return Find(Zones, name).first; }

// Searches the same table as FindTimeZone, but keeps the word instead of the offset. An unknown
// name comes back unchanged, so the result does not tell whether the zone exists; FindTimeZone
// does. A name is not replaced by another one of its row: Asia/Calcutta stays that, though
// Asia/Kolkata has the same offset and stands beside it. The order of names within a row therefore
// does not matter here.
std::string_view SpellTimeZone(std::string_view name) { return Find(Zones, name).second; }

// Looks at abbreviations alone: Europe/Paris and +02 have no value here, while Z, which Zones does
// not list, is 0. Similar names can be far apart, as AMT is -14400 and AMST is 14400. The number
// is a fixed one. That is not enough for an abbreviation that FindAbbreviationRegion knows as
// well: MSK is 10800 here, but the clocks of Europe/Moscow have had other offsets in some years.
// Who needs the offset of a certain date has to ask for the region too.
std::optional<int> FindAbbreviation(std::string_view name) { return Find(Abbreviations, name).first; }

// A name without a region gives the fallback of value_or and no error; then the number from
// FindAbbreviation is all that is known. Both the fallback and the regions are literals, so the
// result may outlive the text that was asked for. Regions are listed by abbreviation and not by
// place: YEKT gives Asia/Yekaterinburg, but YEKST has none and stays at 21600, and PYT and PYST
// differ in the same way. All names of this table are in Abbreviations too, and a new one has to
// be added to both, or FindAbbreviation would not know it.
std::string_view FindAbbreviationRegion(std::string_view name) { return Find(RegionalAbbreviations, name).first.value_or(""); }
