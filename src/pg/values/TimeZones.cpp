#include "pg/values/TimeZones.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "runtime/Text.h"

namespace {

struct Zone {
    std::string_view Name;
    int Offset;  // seconds east of UTC
};

// Sorted by name, ignoring letter case. Regions have the offset of a summer day in the north, abbreviations the one they denote.
// clang-format off
constexpr Zone Zones[] = {
    {"+00", 0}, {"+01", 3600}, {"+02", 7200}, {"+03", 10800}, {"+04", 14400}, {"+0430", 16200}, {"+05", 18000},
    {"+0530", 19800}, {"+0545", 20700}, {"+06", 21600}, {"+0630", 23400}, {"+07", 25200}, {"+08", 28800}, {"+0845", 31500},
    {"+09", 32400}, {"+10", 36000}, {"+1030", 37800}, {"+11", 39600}, {"+12", 43200}, {"+1245", 45900}, {"+13", 46800},
    {"+14", 50400}, {"-00", 0}, {"-01", -3600}, {"-02", -7200}, {"-03", -10800}, {"-04", -14400}, {"-05", -18000},
    {"-06", -21600}, {"-07", -25200}, {"-08", -28800}, {"-09", -32400}, {"-0930", -34200}, {"-10", -36000}, {"-11", -39600},
    {"-12", -43200}, {"ACST", 34200}, {"ADT", -10800}, {"AEST", 36000}, {"Africa/Abidjan", 0}, {"Africa/Accra", 0},
    {"Africa/Addis_Ababa", 10800}, {"Africa/Algiers", 3600}, {"Africa/Asmara", 10800}, {"Africa/Asmera", 10800},
    {"Africa/Bamako", 0}, {"Africa/Bangui", 3600}, {"Africa/Banjul", 0}, {"Africa/Bissau", 0}, {"Africa/Blantyre", 7200},
    {"Africa/Brazzaville", 3600}, {"Africa/Bujumbura", 7200}, {"Africa/Cairo", 7200}, {"Africa/Casablanca", 3600},
    {"Africa/Ceuta", 7200}, {"Africa/Conakry", 0}, {"Africa/Dakar", 0}, {"Africa/Dar_es_Salaam", 10800},
    {"Africa/Djibouti", 10800}, {"Africa/Douala", 3600}, {"Africa/El_Aaiun", 3600}, {"Africa/Freetown", 0},
    {"Africa/Gaborone", 7200}, {"Africa/Harare", 7200}, {"Africa/Johannesburg", 7200}, {"Africa/Juba", 7200},
    {"Africa/Kampala", 10800}, {"Africa/Khartoum", 7200}, {"Africa/Kigali", 7200}, {"Africa/Kinshasa", 3600},
    {"Africa/Lagos", 3600}, {"Africa/Libreville", 3600}, {"Africa/Lome", 0}, {"Africa/Luanda", 3600},
    {"Africa/Lubumbashi", 7200}, {"Africa/Lusaka", 7200}, {"Africa/Malabo", 3600}, {"Africa/Maputo", 7200},
    {"Africa/Maseru", 7200}, {"Africa/Mbabane", 7200}, {"Africa/Mogadishu", 10800}, {"Africa/Monrovia", 0},
    {"Africa/Nairobi", 10800}, {"Africa/Ndjamena", 3600}, {"Africa/Niamey", 3600}, {"Africa/Nouakchott", 0},
    {"Africa/Ouagadougou", 0}, {"Africa/Porto-Novo", 3600}, {"Africa/Sao_Tome", 0}, {"Africa/Timbuktu", 0},
    {"Africa/Tripoli", 7200}, {"Africa/Tunis", 3600}, {"Africa/Windhoek", 7200}, {"AKDT", -28800}, {"America/Adak", -32400},
    {"America/Anchorage", -28800}, {"America/Anguilla", -14400}, {"America/Antigua", -14400}, {"America/Araguaina", -10800},
    {"America/Argentina/Buenos_Aires", -10800}, {"America/Argentina/Catamarca", -10800},
    {"America/Argentina/ComodRivadavia", -10800}, {"America/Argentina/Cordoba", -10800}, {"America/Argentina/Jujuy", -10800},
    {"America/Argentina/La_Rioja", -10800}, {"America/Argentina/Mendoza", -10800}, {"America/Argentina/Rio_Gallegos", -10800},
    {"America/Argentina/Salta", -10800}, {"America/Argentina/San_Juan", -10800}, {"America/Argentina/San_Luis", -10800},
    {"America/Argentina/Tucuman", -10800}, {"America/Argentina/Ushuaia", -10800}, {"America/Aruba", -14400},
    {"America/Asuncion", -14400}, {"America/Atikokan", -18000}, {"America/Atka", -32400}, {"America/Bahia", -10800},
    {"America/Bahia_Banderas", -18000}, {"America/Barbados", -14400}, {"America/Belem", -10800}, {"America/Belize", -21600},
    {"America/Blanc-Sablon", -14400}, {"America/Boa_Vista", -14400}, {"America/Bogota", -18000}, {"America/Boise", -21600},
    {"America/Buenos_Aires", -10800}, {"America/Cambridge_Bay", -21600}, {"America/Campo_Grande", -14400},
    {"America/Cancun", -18000}, {"America/Caracas", -14400}, {"America/Catamarca", -10800}, {"America/Cayenne", -10800},
    {"America/Cayman", -18000}, {"America/Chicago", -18000}, {"America/Chihuahua", -21600}, {"America/Coral_Harbour", -18000},
    {"America/Cordoba", -10800}, {"America/Costa_Rica", -21600}, {"America/Creston", -25200}, {"America/Cuiaba", -14400},
    {"America/Curacao", -14400}, {"America/Danmarkshavn", 0}, {"America/Dawson", -25200}, {"America/Dawson_Creek", -25200},
    {"America/Denver", -21600}, {"America/Detroit", -14400}, {"America/Dominica", -14400}, {"America/Edmonton", -21600},
    {"America/Eirunepe", -18000}, {"America/El_Salvador", -21600}, {"America/Ensenada", -25200}, {"America/Fortaleza", -10800},
    {"America/Fort_Nelson", -25200}, {"America/Fort_Wayne", -14400}, {"America/Glace_Bay", -10800}, {"America/Godthab", -7200},
    {"America/Goose_Bay", -10800}, {"America/Grand_Turk", -14400}, {"America/Grenada", -14400}, {"America/Guadeloupe", -14400},
    {"America/Guatemala", -21600}, {"America/Guayaquil", -18000}, {"America/Guyana", -14400}, {"America/Halifax", -10800},
    {"America/Havana", -14400}, {"America/Hermosillo", -25200}, {"America/Indiana/Indianapolis", -14400},
    {"America/Indiana/Knox", -18000}, {"America/Indiana/Marengo", -14400}, {"America/Indiana/Petersburg", -14400},
    {"America/Indiana/Tell_City", -18000}, {"America/Indiana/Vevay", -14400}, {"America/Indiana/Vincennes", -14400},
    {"America/Indiana/Winamac", -14400}, {"America/Indianapolis", -14400}, {"America/Inuvik", -21600},
    {"America/Iqaluit", -14400}, {"America/Jamaica", -18000}, {"America/Jujuy", -10800}, {"America/Juneau", -28800},
    {"America/Kentucky/Louisville", -14400}, {"America/Kentucky/Monticello", -14400}, {"America/Knox_IN", -18000},
    {"America/Kralendijk", -14400}, {"America/La_Paz", -14400}, {"America/Lima", -18000}, {"America/Los_Angeles", -25200},
    {"America/Louisville", -14400}, {"America/Lower_Princes", -14400}, {"America/Maceio", -10800}, {"America/Managua", -21600},
    {"America/Manaus", -14400}, {"America/Marigot", -14400}, {"America/Martinique", -14400}, {"America/Matamoros", -18000},
    {"America/Mazatlan", -21600}, {"America/Mendoza", -10800}, {"America/Menominee", -18000}, {"America/Merida", -18000},
    {"America/Metlakatla", -28800}, {"America/Mexico_City", -18000}, {"America/Miquelon", -7200}, {"America/Moncton", -10800},
    {"America/Monterrey", -18000}, {"America/Montevideo", -10800}, {"America/Montreal", -14400}, {"America/Montserrat", -14400},
    {"America/Nassau", -14400}, {"America/New_York", -14400}, {"America/Nipigon", -14400}, {"America/Nome", -28800},
    {"America/Noronha", -7200}, {"America/North_Dakota/Beulah", -18000}, {"America/North_Dakota/Center", -18000},
    {"America/North_Dakota/New_Salem", -18000}, {"America/Nuuk", -7200}, {"America/Ojinaga", -21600},
    {"America/Panama", -18000}, {"America/Pangnirtung", -14400}, {"America/Paramaribo", -10800}, {"America/Phoenix", -25200},
    {"America/Port-au-Prince", -14400}, {"America/Porto_Acre", -18000}, {"America/Porto_Velho", -14400},
    {"America/Port_of_Spain", -14400}, {"America/Puerto_Rico", -14400}, {"America/Punta_Arenas", -10800},
    {"America/Rainy_River", -18000}, {"America/Rankin_Inlet", -18000}, {"America/Recife", -10800}, {"America/Regina", -21600},
    {"America/Resolute", -18000}, {"America/Rio_Branco", -18000}, {"America/Rosario", -10800}, {"America/Santarem", -10800},
    {"America/Santa_Isabel", -25200}, {"America/Santiago", -14400}, {"America/Santo_Domingo", -14400},
    {"America/Sao_Paulo", -10800}, {"America/Scoresbysund", 0}, {"America/Shiprock", -21600}, {"America/Sitka", -28800},
    {"America/St_Barthelemy", -14400}, {"America/St_Johns", -9000}, {"America/St_Kitts", -14400}, {"America/St_Lucia", -14400},
    {"America/St_Thomas", -14400}, {"America/St_Vincent", -14400}, {"America/Swift_Current", -21600},
    {"America/Tegucigalpa", -21600}, {"America/Thule", -10800}, {"America/Thunder_Bay", -14400}, {"America/Tijuana", -25200},
    {"America/Toronto", -14400}, {"America/Tortola", -14400}, {"America/Vancouver", -25200}, {"America/Virgin", -14400},
    {"America/Whitehorse", -25200}, {"America/Winnipeg", -18000}, {"America/Yakutat", -28800}, {"America/Yellowknife", -21600},
    {"Antarctica/Casey", 28800}, {"Antarctica/Davis", 25200}, {"Antarctica/DumontDUrville", 36000},
    {"Antarctica/Macquarie", 36000}, {"Antarctica/Mawson", 18000}, {"Antarctica/McMurdo", 43200}, {"Antarctica/Palmer", -10800},
    {"Antarctica/Rothera", -10800}, {"Antarctica/South_Pole", 43200}, {"Antarctica/Syowa", 10800}, {"Antarctica/Troll", 7200},
    {"Antarctica/Vostok", 25200}, {"Arctic/Longyearbyen", 7200}, {"Asia/Aden", 10800}, {"Asia/Almaty", 21600},
    {"Asia/Amman", 10800}, {"Asia/Anadyr", 43200}, {"Asia/Aqtau", 18000}, {"Asia/Aqtobe", 18000}, {"Asia/Ashgabat", 18000},
    {"Asia/Ashkhabad", 18000}, {"Asia/Atyrau", 18000}, {"Asia/Baghdad", 10800}, {"Asia/Bahrain", 10800}, {"Asia/Baku", 14400},
    {"Asia/Bangkok", 25200}, {"Asia/Barnaul", 25200}, {"Asia/Beirut", 10800}, {"Asia/Bishkek", 21600}, {"Asia/Brunei", 28800},
    {"Asia/Calcutta", 19800}, {"Asia/Chita", 32400}, {"Asia/Choibalsan", 28800}, {"Asia/Chongqing", 28800},
    {"Asia/Chungking", 28800}, {"Asia/Colombo", 19800}, {"Asia/Dacca", 21600}, {"Asia/Damascus", 10800}, {"Asia/Dhaka", 21600},
    {"Asia/Dili", 32400}, {"Asia/Dubai", 14400}, {"Asia/Dushanbe", 18000}, {"Asia/Famagusta", 10800}, {"Asia/Gaza", 10800},
    {"Asia/Harbin", 28800}, {"Asia/Hebron", 10800}, {"Asia/Hong_Kong", 28800}, {"Asia/Hovd", 25200},
    {"Asia/Ho_Chi_Minh", 25200}, {"Asia/Irkutsk", 28800}, {"Asia/Istanbul", 10800}, {"Asia/Jakarta", 25200},
    {"Asia/Jayapura", 32400}, {"Asia/Jerusalem", 10800}, {"Asia/Kabul", 16200}, {"Asia/Kamchatka", 43200},
    {"Asia/Karachi", 18000}, {"Asia/Kashgar", 21600}, {"Asia/Kathmandu", 20700}, {"Asia/Katmandu", 20700},
    {"Asia/Khandyga", 32400}, {"Asia/Kolkata", 19800}, {"Asia/Krasnoyarsk", 25200}, {"Asia/Kuala_Lumpur", 28800},
    {"Asia/Kuching", 28800}, {"Asia/Kuwait", 10800}, {"Asia/Macao", 28800}, {"Asia/Macau", 28800}, {"Asia/Magadan", 39600},
    {"Asia/Makassar", 28800}, {"Asia/Manila", 28800}, {"Asia/Muscat", 14400}, {"Asia/Nicosia", 10800},
    {"Asia/Novokuznetsk", 25200}, {"Asia/Novosibirsk", 25200}, {"Asia/Omsk", 21600}, {"Asia/Oral", 18000},
    {"Asia/Phnom_Penh", 25200}, {"Asia/Pontianak", 25200}, {"Asia/Pyongyang", 32400}, {"Asia/Qatar", 10800},
    {"Asia/Qostanay", 21600}, {"Asia/Qyzylorda", 18000}, {"Asia/Rangoon", 23400}, {"Asia/Riyadh", 10800},
    {"Asia/Saigon", 25200}, {"Asia/Sakhalin", 39600}, {"Asia/Samarkand", 18000}, {"Asia/Seoul", 32400},
    {"Asia/Shanghai", 28800}, {"Asia/Singapore", 28800}, {"Asia/Srednekolymsk", 39600}, {"Asia/Taipei", 28800},
    {"Asia/Tashkent", 18000}, {"Asia/Tbilisi", 14400}, {"Asia/Tehran", 16200}, {"Asia/Tel_Aviv", 10800}, {"Asia/Thimbu", 21600},
    {"Asia/Thimphu", 21600}, {"Asia/Tokyo", 32400}, {"Asia/Tomsk", 25200}, {"Asia/Ujung_Pandang", 28800},
    {"Asia/Ulaanbaatar", 28800}, {"Asia/Ulan_Bator", 28800}, {"Asia/Urumqi", 21600}, {"Asia/Ust-Nera", 36000},
    {"Asia/Vientiane", 25200}, {"Asia/Vladivostok", 36000}, {"Asia/Yakutsk", 32400}, {"Asia/Yangon", 23400},
    {"Asia/Yekaterinburg", 18000}, {"Asia/Yerevan", 14400}, {"AST", -14400}, {"Atlantic/Azores", 0},
    {"Atlantic/Bermuda", -10800}, {"Atlantic/Canary", 3600}, {"Atlantic/Cape_Verde", -3600}, {"Atlantic/Faeroe", 3600},
    {"Atlantic/Faroe", 3600}, {"Atlantic/Jan_Mayen", 7200}, {"Atlantic/Madeira", 3600}, {"Atlantic/Reykjavik", 0},
    {"Atlantic/South_Georgia", -7200}, {"Atlantic/Stanley", -10800}, {"Atlantic/St_Helena", 0}, {"Australia/ACT", 36000},
    {"Australia/Adelaide", 34200}, {"Australia/Brisbane", 36000}, {"Australia/Broken_Hill", 34200},
    {"Australia/Canberra", 36000}, {"Australia/Currie", 36000}, {"Australia/Darwin", 34200}, {"Australia/Eucla", 31500},
    {"Australia/Hobart", 36000}, {"Australia/LHI", 37800}, {"Australia/Lindeman", 36000}, {"Australia/Lord_Howe", 37800},
    {"Australia/Melbourne", 36000}, {"Australia/North", 34200}, {"Australia/NSW", 36000}, {"Australia/Perth", 28800},
    {"Australia/Queensland", 36000}, {"Australia/South", 34200}, {"Australia/Sydney", 36000}, {"Australia/Tasmania", 36000},
    {"Australia/Victoria", 36000}, {"Australia/West", 28800}, {"Australia/Yancowinna", 34200}, {"AWST", 28800},
    {"Brazil/Acre", -18000}, {"Brazil/DeNoronha", -7200}, {"Brazil/East", -10800}, {"Brazil/West", -14400}, {"BST", 3600},
    {"Canada/Atlantic", -10800}, {"Canada/Central", -18000}, {"Canada/Eastern", -14400}, {"Canada/Mountain", -21600},
    {"Canada/Newfoundland", -9000}, {"Canada/Pacific", -25200}, {"Canada/Saskatchewan", -21600}, {"Canada/Yukon", -25200},
    {"CAT", 7200}, {"CDT", -18000}, {"CEST", 7200}, {"CET", 3600}, {"Chile/Continental", -14400},
    {"Chile/EasterIsland", -21600}, {"ChST", 36000}, {"CST", -21600}, {"CST6CDT", -18000}, {"Cuba", -14400}, {"EAT", 10800},
    {"EDT", -14400}, {"EEST", 10800}, {"EET", 7200}, {"Egypt", 7200}, {"Eire", 3600}, {"EST", -18000}, {"EST5EDT", -14400},
    {"Etc/GMT", 0}, {"Etc/GMT+0", 0}, {"Etc/GMT+1", -3600}, {"Etc/GMT+10", -36000}, {"Etc/GMT+11", -39600},
    {"Etc/GMT+12", -43200}, {"Etc/GMT+2", -7200}, {"Etc/GMT+3", -10800}, {"Etc/GMT+4", -14400}, {"Etc/GMT+5", -18000},
    {"Etc/GMT+6", -21600}, {"Etc/GMT+7", -25200}, {"Etc/GMT+8", -28800}, {"Etc/GMT+9", -32400}, {"Etc/GMT-0", 0},
    {"Etc/GMT-1", 3600}, {"Etc/GMT-10", 36000}, {"Etc/GMT-11", 39600}, {"Etc/GMT-12", 43200}, {"Etc/GMT-13", 46800},
    {"Etc/GMT-14", 50400}, {"Etc/GMT-2", 7200}, {"Etc/GMT-3", 10800}, {"Etc/GMT-4", 14400}, {"Etc/GMT-5", 18000},
    {"Etc/GMT-6", 21600}, {"Etc/GMT-7", 25200}, {"Etc/GMT-8", 28800}, {"Etc/GMT-9", 32400}, {"Etc/GMT0", 0},
    {"Etc/Greenwich", 0}, {"Etc/UCT", 0}, {"Etc/Universal", 0}, {"Etc/UTC", 0}, {"Etc/Zulu", 0}, {"Europe/Amsterdam", 7200},
    {"Europe/Andorra", 7200}, {"Europe/Astrakhan", 14400}, {"Europe/Athens", 10800}, {"Europe/Belfast", 3600},
    {"Europe/Belgrade", 7200}, {"Europe/Berlin", 7200}, {"Europe/Bratislava", 7200}, {"Europe/Brussels", 7200},
    {"Europe/Bucharest", 10800}, {"Europe/Budapest", 7200}, {"Europe/Busingen", 7200}, {"Europe/Chisinau", 10800},
    {"Europe/Copenhagen", 7200}, {"Europe/Dublin", 3600}, {"Europe/Gibraltar", 7200}, {"Europe/Guernsey", 3600},
    {"Europe/Helsinki", 10800}, {"Europe/Isle_of_Man", 3600}, {"Europe/Istanbul", 10800}, {"Europe/Jersey", 3600},
    {"Europe/Kaliningrad", 7200}, {"Europe/Kiev", 10800}, {"Europe/Kirov", 10800}, {"Europe/Lisbon", 3600},
    {"Europe/Ljubljana", 7200}, {"Europe/London", 3600}, {"Europe/Luxembourg", 7200}, {"Europe/Madrid", 7200},
    {"Europe/Malta", 7200}, {"Europe/Mariehamn", 10800}, {"Europe/Minsk", 10800}, {"Europe/Monaco", 7200},
    {"Europe/Moscow", 10800}, {"Europe/Nicosia", 10800}, {"Europe/Oslo", 7200}, {"Europe/Paris", 7200},
    {"Europe/Podgorica", 7200}, {"Europe/Prague", 7200}, {"Europe/Riga", 10800}, {"Europe/Rome", 7200},
    {"Europe/Samara", 14400}, {"Europe/San_Marino", 7200}, {"Europe/Sarajevo", 7200}, {"Europe/Saratov", 14400},
    {"Europe/Simferopol", 10800}, {"Europe/Skopje", 7200}, {"Europe/Sofia", 10800}, {"Europe/Stockholm", 7200},
    {"Europe/Tallinn", 10800}, {"Europe/Tirane", 7200}, {"Europe/Tiraspol", 10800}, {"Europe/Ulyanovsk", 14400},
    {"Europe/Uzhgorod", 10800}, {"Europe/Vaduz", 7200}, {"Europe/Vatican", 7200}, {"Europe/Vienna", 7200},
    {"Europe/Vilnius", 10800}, {"Europe/Volgograd", 10800}, {"Europe/Warsaw", 7200}, {"Europe/Zagreb", 7200},
    {"Europe/Zaporozhye", 10800}, {"Europe/Zurich", 7200}, {"Factory", 0}, {"GB", 3600}, {"GB-Eire", 3600}, {"GMT", 0},
    {"GMT+0", 0}, {"GMT-0", 0}, {"GMT0", 0}, {"Greenwich", 0}, {"HDT", -32400}, {"HKT", 28800}, {"Hongkong", 28800},
    {"HST", -36000}, {"Iceland", 0}, {"IDT", 10800}, {"Indian/Antananarivo", 10800}, {"Indian/Chagos", 21600},
    {"Indian/Christmas", 25200}, {"Indian/Cocos", 23400}, {"Indian/Comoro", 10800}, {"Indian/Kerguelen", 18000},
    {"Indian/Mahe", 14400}, {"Indian/Maldives", 18000}, {"Indian/Mauritius", 14400}, {"Indian/Mayotte", 10800},
    {"Indian/Reunion", 14400}, {"Iran", 16200}, {"Israel", 10800}, {"IST", 19800}, {"Jamaica", -18000}, {"Japan", 32400},
    {"JST", 32400}, {"KMT", 7324}, {"KST", 32400}, {"Kwajalein", 43200}, {"Libya", 7200}, {"LMT", 0}, {"MDT", -21600},
    {"MEST", 7200}, {"MET", 7200}, {"Mexico/BajaNorte", -25200}, {"Mexico/BajaSur", -21600}, {"Mexico/General", -18000},
    {"MSK", 10800}, {"MST", -25200}, {"MST7MDT", -21600}, {"Navajo", -21600}, {"NDT", -9000}, {"NZ", 43200}, {"NZ-CHAT", 45900},
    {"NZST", 43200}, {"Pacific/Apia", 46800}, {"Pacific/Auckland", 43200}, {"Pacific/Bougainville", 39600},
    {"Pacific/Chatham", 45900}, {"Pacific/Chuuk", 36000}, {"Pacific/Easter", -21600}, {"Pacific/Efate", 39600},
    {"Pacific/Enderbury", 46800}, {"Pacific/Fakaofo", 46800}, {"Pacific/Fiji", 43200}, {"Pacific/Funafuti", 43200},
    {"Pacific/Galapagos", -21600}, {"Pacific/Gambier", -32400}, {"Pacific/Guadalcanal", 39600}, {"Pacific/Guam", 36000},
    {"Pacific/Honolulu", -36000}, {"Pacific/Johnston", -36000}, {"Pacific/Kanton", 46800}, {"Pacific/Kiritimati", 50400},
    {"Pacific/Kosrae", 39600}, {"Pacific/Kwajalein", 43200}, {"Pacific/Majuro", 43200}, {"Pacific/Marquesas", -34200},
    {"Pacific/Midway", -39600}, {"Pacific/Nauru", 43200}, {"Pacific/Niue", -39600}, {"Pacific/Norfolk", 39600},
    {"Pacific/Noumea", 39600}, {"Pacific/Pago_Pago", -39600}, {"Pacific/Palau", 32400}, {"Pacific/Pitcairn", -28800},
    {"Pacific/Pohnpei", 39600}, {"Pacific/Ponape", 39600}, {"Pacific/Port_Moresby", 36000}, {"Pacific/Rarotonga", -36000},
    {"Pacific/Saipan", 36000}, {"Pacific/Samoa", -39600}, {"Pacific/Tahiti", -36000}, {"Pacific/Tarawa", 43200},
    {"Pacific/Tongatapu", 46800}, {"Pacific/Truk", 36000}, {"Pacific/Wake", 43200}, {"Pacific/Wallis", 43200},
    {"Pacific/Yap", 36000}, {"PDT", -25200}, {"PKT", 18000}, {"Poland", 7200}, {"Portugal", 3600}, {"PRC", 28800},
    {"PST", -28800}, {"PST8PDT", -25200}, {"ROC", 28800}, {"ROK", 32400}, {"SAST", 7200}, {"Singapore", 28800}, {"SST", -39600},
    {"Turkey", 10800}, {"UCT", 0}, {"Universal", 0}, {"US/Alaska", -28800}, {"US/Aleutian", -32400}, {"US/Arizona", -25200},
    {"US/Central", -18000}, {"US/East-Indiana", -14400}, {"US/Eastern", -14400}, {"US/Hawaii", -36000},
    {"US/Indiana-Starke", -18000}, {"US/Michigan", -14400}, {"US/Mountain", -21600}, {"US/Pacific", -25200},
    {"US/Samoa", -39600}, {"UTC", 0}, {"W-SU", 10800}, {"WAT", 3600}, {"WEST", 3600}, {"WET", 3600}, {"WIB", 25200},
    {"WIT", 32400}, {"WITA", 28800}, {"Zulu", 0},
};

// The server's own list, sorted in the same way.
constexpr Zone Abbreviations[] = {
    {"ACDT", 37800}, {"ACSST", 37800}, {"ACST", 34200}, {"ACT", -18000}, {"ACWST", 31500}, {"ADT", -10800}, {"AEDT", 39600},
    {"AESST", 39600}, {"AEST", 36000}, {"AFT", 16200}, {"AKDT", -28800}, {"AKST", -32400}, {"ALMST", 25200}, {"ALMT", 21600},
    {"AMST", 14400}, {"AMT", -14400}, {"ANAST", 43200}, {"ANAT", 43200}, {"ARST", -10800}, {"ART", -10800}, {"AST", -14400},
    {"AWSST", 32400}, {"AWST", 28800}, {"AZOST", 0}, {"AZOT", -3600}, {"AZST", 14400}, {"AZT", 14400}, {"BDST", 7200},
    {"BDT", 21600}, {"BNT", 28800}, {"BORT", 28800}, {"BOT", -14400}, {"BRA", -10800}, {"BRST", -7200}, {"BRT", -10800},
    {"BST", 3600}, {"BTT", 21600}, {"CADT", 37800}, {"CAST", 34200}, {"CCT", 28800}, {"CDT", -18000}, {"CEST", 7200},
    {"CET", 3600}, {"CETDST", 7200}, {"CHADT", 49500}, {"CHAST", 45900}, {"CHUT", 36000}, {"CKT", -36000}, {"CLST", -10800},
    {"CLT", -10800}, {"COT", -18000}, {"CST", -21600}, {"CXT", 25200}, {"DAVT", 25200}, {"DDUT", 36000}, {"EASST", -18000},
    {"EAST", -18000}, {"EAT", 10800}, {"EDT", -14400}, {"EEST", 10800}, {"EET", 7200}, {"EETDST", 10800}, {"EGST", 0},
    {"EGT", -3600}, {"EST", -18000}, {"FET", 10800}, {"FJST", 46800}, {"FJT", 43200}, {"FKST", -10800}, {"FKT", -10800},
    {"FNST", -3600}, {"FNT", -7200}, {"GALT", -21600}, {"GAMT", -32400}, {"GEST", 14400}, {"GET", 14400}, {"GFT", -10800},
    {"GILT", 43200}, {"GMT", 0}, {"GYT", -14400}, {"HKT", 28800}, {"HST", -36000}, {"ICT", 25200}, {"IDT", 10800}, {"IOT", 21600},
    {"IRKST", 28800}, {"IRKT", 28800}, {"IRT", 12600}, {"IST", 7200}, {"JAYT", 32400}, {"JST", 32400}, {"KDT", 36000},
    {"KGST", 21600}, {"KGT", 21600}, {"KOST", 39600}, {"KRAST", 25200}, {"KRAT", 25200}, {"KST", 32400}, {"LHDT", 39600},
    {"LHST", 37800}, {"LIGT", 36000}, {"LINT", 50400}, {"LKT", 19800}, {"MAGST", 39600}, {"MAGT", 39600}, {"MART", -34200},
    {"MAWT", 18000}, {"MDT", -21600}, {"MEST", 7200}, {"MESZ", 7200}, {"MET", 3600}, {"METDST", 7200}, {"MEZ", 3600},
    {"MHT", 43200}, {"MMT", 23400}, {"MPT", 36000}, {"MSD", 14400}, {"MSK", 10800}, {"MST", -25200}, {"MUST", 18000},
    {"MUT", 14400}, {"MVT", 18000}, {"MYT", 28800}, {"NDT", -9000}, {"NFT", -12600}, {"NOVST", 25200}, {"NOVT", 25200},
    {"NPT", 20700}, {"NST", -12600}, {"NUT", -39600}, {"NZDT", 46800}, {"NZST", 43200}, {"NZT", 43200}, {"OMSST", 21600},
    {"OMST", 21600}, {"PDT", -25200}, {"PET", -18000}, {"PETST", 43200}, {"PETT", 43200}, {"PGT", 36000}, {"PHT", 28800},
    {"PKST", 21600}, {"PKT", 18000}, {"PMDT", -7200}, {"PMST", -10800}, {"PONT", 39600}, {"PST", -28800}, {"PWT", 32400},
    {"PYST", -10800}, {"PYT", -10800}, {"RET", 14400}, {"SADT", 37800}, {"SAST", 7200}, {"SCT", 14400}, {"SGT", 28800},
    {"TAHT", -36000}, {"TFT", 18000}, {"TJT", 18000}, {"TKT", 46800}, {"TMT", 18000}, {"TOT", 46800}, {"TRUT", 36000},
    {"TVT", 43200}, {"UCT", 0}, {"ULAST", 32400}, {"ULAT", 28800}, {"UT", 0}, {"UTC", 0}, {"UYST", -7200}, {"UYT", -10800},
    {"UZST", 21600}, {"UZT", 18000}, {"VET", -14400}, {"VLAST", 36000}, {"VLAT", 36000}, {"VOLT", 10800}, {"VUT", 39600},
    {"WADT", 28800}, {"WAKT", 43200}, {"WAST", 25200}, {"WAT", 3600}, {"WDT", 32400}, {"WET", 0}, {"WETDST", 3600}, {"WFT", 43200},
    {"WGST", -7200}, {"WGT", -10800}, {"XJT", 21600}, {"YAKST", 32400}, {"YAKT", 32400}, {"YAPT", 36000}, {"YEKST", 21600},
    {"YEKT", 18000}, {"Z", 0}, {"ZULU", 0},
};

// Those of them that follow the clocks of a region.
constexpr std::pair<std::string_view, std::string_view> RegionalAbbreviations[] = {
    {"AMST", "Asia/Yerevan"}, {"ANAST", "Asia/Anadyr"}, {"ANAT", "Asia/Anadyr"}, {"ARST", "America/Argentina/Buenos_Aires"},
    {"ART", "America/Argentina/Buenos_Aires"}, {"AZST", "Asia/Baku"}, {"AZT", "Asia/Baku"}, {"CKT", "Pacific/Rarotonga"},
    {"CLT", "America/Santiago"}, {"DAVT", "Antarctica/Davis"}, {"EASST", "Pacific/Easter"}, {"EAST", "Pacific/Easter"},
    {"FKST", "Atlantic/Stanley"}, {"FKT", "Atlantic/Stanley"}, {"GEST", "Asia/Tbilisi"}, {"GET", "Asia/Tbilisi"},
    {"GYT", "America/Guyana"}, {"IOT", "Indian/Chagos"}, {"IRKST", "Asia/Irkutsk"}, {"IRKT", "Asia/Irkutsk"},
    {"KGT", "Asia/Bishkek"}, {"KOST", "Pacific/Kosrae"}, {"KRAST", "Asia/Krasnoyarsk"}, {"KRAT", "Asia/Krasnoyarsk"},
    {"LHDT", "Australia/Lord_Howe"}, {"LINT", "Pacific/Kiritimati"}, {"LKT", "Asia/Colombo"}, {"MAGST", "Asia/Magadan"},
    {"MAGT", "Asia/Magadan"}, {"MAWT", "Antarctica/Mawson"}, {"MSK", "Europe/Moscow"}, {"NOVST", "Asia/Novosibirsk"},
    {"NOVT", "Asia/Novosibirsk"}, {"NUT", "Pacific/Niue"}, {"OMSST", "Asia/Omsk"}, {"OMST", "Asia/Omsk"},
    {"PETST", "Asia/Kamchatka"}, {"PETT", "Asia/Kamchatka"}, {"PYT", "America/Asuncion"}, {"SGT", "Asia/Singapore"},
    {"TKT", "Pacific/Fakaofo"}, {"TMT", "Asia/Ashgabat"}, {"ULAT", "Asia/Ulaanbaatar"}, {"VET", "America/Caracas"},
    {"VLAST", "Asia/Vladivostok"}, {"VLAT", "Asia/Vladivostok"}, {"VOLT", "Europe/Volgograd"}, {"YAKST", "Asia/Yakutsk"},
    {"YAKT", "Asia/Yakutsk"}, {"YEKT", "Asia/Yekaterinburg"},
};
// clang-format on

template <std::size_t Size> const Zone* Find(const Zone (&zones)[Size], std::string_view name) {
    const auto isBefore = [](const Zone& zone, std::string_view wanted) { return CompareNoCase(zone.Name, wanted) < 0; };
    const Zone* found = std::lower_bound(std::begin(zones), std::end(zones), name, isBefore);
    return found != std::end(zones) && EqualsNoCase(found->Name, name) ? found : nullptr;
}

std::optional<int> OffsetOf(const Zone* zone) { return zone ? std::optional(zone->Offset) : std::nullopt; }

}  // namespace

std::optional<int> FindTimeZone(std::string_view name) { return OffsetOf(Find(Zones, name)); }

std::optional<int> FindAbbreviation(std::string_view name) { return OffsetOf(Find(Abbreviations, name)); }

std::string_view FindAbbreviationRegion(std::string_view name) {
    const auto* found = std::ranges::find_if(RegionalAbbreviations, [&](auto& row) { return EqualsNoCase(row.first, name); });
    return found == std::end(RegionalAbbreviations) ? std::string_view() : found->second;
}

std::string_view SpellTimeZone(std::string_view name) {
    const Zone* zone = Find(Zones, name);
    return zone ? zone->Name : name;
}
